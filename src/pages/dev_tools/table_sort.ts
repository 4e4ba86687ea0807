import { makeAutoObservable, runInAction } from "mobx";
import { unawaited } from "../../utils/unawaited.ts";

/** Functions that load and save a table's sort column and direction. */
interface SortOrderStorage {
  sortColumnIndexAccessors: [get: () => Promise<number>, set: (index: number) => Promise<void>];
  isAscendingAccessors: [get: () => Promise<boolean>, set: (isAscending: boolean) => Promise<void>];
}

type Comparable = string | number;

const compareValues = (one: Comparable, other: Comparable) => (one < other ? -1 : one > other ? 1 : 0);

/** Sort order of a table, saved for the next time. */
export class TableSort<T> {
  columnName: string;
  isAscending = true;
  private readonly _columnValueGetters: Record<string, (row: T) => Comparable>;
  private readonly _sortOrderStorage: SortOrderStorage;
  /** Whether the user has already sorted the table. A saved order that is loaded later is then ignored. */
  private _hasUserSorted = false;

  constructor(
    columns: Record<string, (row: T) => Comparable>,
    sortOrderStorage: SortOrderStorage,
    defaultColumn = Object.keys(columns)[0]!,
  ) {
    this._columnValueGetters = columns;
    this._sortOrderStorage = sortOrderStorage;
    this.columnName = defaultColumn;
    makeAutoObservable<TableSort<T>, "_columnValueGetters" | "_sortOrderStorage" | "_hasUserSorted">(
      this,
      { _columnValueGetters: false, _sortOrderStorage: false, _hasUserSorted: false },
      { autoBind: true },
    );
  }

  /** Loads the saved order. `getColumnName`: returns the column for a saved index, which may be invalid. */
  async load(getColumnName = (index: number, names: string[]) => names[index] ?? names[0]!) {
    const [index, isAscending] = await Promise.all([
      this._sortOrderStorage.sortColumnIndexAccessors[0](),
      this._sortOrderStorage.isAscendingAccessors[0](),
    ]);
    runInAction(() => {
      if (this._hasUserSorted) return;
      this.columnName = getColumnName(index, Object.keys(this._columnValueGetters));
      this.isAscending = isAscending;
    });
  }

  /** Sorts by a column. Choosing the same column again reverses the direction. */
  sortBy(column: string) {
    this._hasUserSorted = true;
    this.isAscending = column === this.columnName ? !this.isAscending : true;
    this.columnName = column;
    unawaited(
      this._sortOrderStorage.sortColumnIndexAccessors[1](Object.keys(this._columnValueGetters).indexOf(column)),
      "sorting",
    );
    unawaited(this._sortOrderStorage.isAscendingAccessors[1](this.isAscending), "sorting");
  }

  sortRows(rows: readonly T[]): T[] {
    const getValue = this._columnValueGetters[this.columnName]!;
    const direction = this.isAscending ? 1 : -1;
    return rows.toSorted((one, other) => direction * compareValues(getValue(one), getValue(other)));
  }
}
