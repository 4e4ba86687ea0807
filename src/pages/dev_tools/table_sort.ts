import { makeAutoObservable, runInAction } from "mobx";
import { unawaited } from "../../utils/unawaited.ts";

/** The column that a table is sorted by, and which way; both are stored. */
interface Stored {
  column: [get: () => Promise<number>, set: (index: number) => Promise<void>];
  ascending: [get: () => Promise<boolean>, set: (isAscending: boolean) => Promise<void>];
}

type Comparable = string | number;

const compare = (one: Comparable, other: Comparable) => (one < other ? -1 : one > other ? 1 : 0);

/** How the player sorts one of the tables. */
export class TableSort<T> {
  column: string;
  isAscending = true;
  private readonly _columns: Record<string, (row: T) => Comparable>;
  private readonly _stored: Stored;
  /** The player was quicker than the stored choice. */
  private _isChosen = false;

  constructor(columns: Record<string, (row: T) => Comparable>, stored: Stored, first = Object.keys(columns)[0]!) {
    this._columns = columns;
    this._stored = stored;
    this.column = first;
    makeAutoObservable<TableSort<T>, "_columns" | "_stored" | "_isChosen">(
      this,
      { _columns: false, _stored: false, _isChosen: false },
      { autoBind: true },
    );
  }

  /** `nameOf`: what a stored number means. */
  async load(nameOf = (index: number, names: string[]) => names[index] ?? names[0]!) {
    const [index, isAscending] = await Promise.all([this._stored.column[0](), this._stored.ascending[0]()]);
    runInAction(() => {
      if (this._isChosen) return;
      this.column = nameOf(index, Object.keys(this._columns));
      this.isAscending = isAscending;
    });
  }

  /** A second tap on a column turns it round. */
  choose(column: string) {
    this._isChosen = true;
    this.isAscending = column === this.column ? !this.isAscending : true;
    this.column = column;
    unawaited(this._stored.column[1](Object.keys(this._columns).indexOf(column)), "sorting");
    unawaited(this._stored.ascending[1](this.isAscending), "sorting");
  }

  sorted(rows: readonly T[]): T[] {
    const read = this._columns[this.column]!;
    const turn = this.isAscending ? 1 : -1;
    return rows.toSorted((one, other) => turn * compare(read(one), read(other)));
  }
}
