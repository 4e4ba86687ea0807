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
  readonly #columnValueGetters: Record<string, (row: T) => Comparable>;
  readonly #sortOrderStorage: SortOrderStorage;
  /** Whether the user has already sorted the table. A saved order that is loaded later is then ignored. */
  #hasUserSorted = false;

  constructor(
    columns: Record<string, (row: T) => Comparable>,
    sortOrderStorage: SortOrderStorage,
    defaultColumn = Object.keys(columns)[0]!,
  ) {
    this.#columnValueGetters = columns;
    this.#sortOrderStorage = sortOrderStorage;
    this.columnName = defaultColumn;
    makeAutoObservable<TableSort<T>>(this, {}, { autoBind: true });
  }

  /** Loads the saved order. `getColumnName`: returns the column for a saved index, which may be invalid. */
  async load(getColumnName = (index: number, names: string[]) => names[index] ?? names[0]!) {
    const [index, isAscending] = await Promise.all([
      this.#sortOrderStorage.sortColumnIndexAccessors[0](),
      this.#sortOrderStorage.isAscendingAccessors[0](),
    ]);
    runInAction(() => {
      if (this.#hasUserSorted) return;
      this.columnName = getColumnName(index, Object.keys(this.#columnValueGetters));
      this.isAscending = isAscending;
    });
  }

  /** Sorts by a column. Choosing the same column again reverses the direction. */
  sortBy(column: string) {
    this.#hasUserSorted = true;
    this.isAscending = column === this.columnName ? !this.isAscending : true;
    this.columnName = column;
    unawaited(
      this.#sortOrderStorage.sortColumnIndexAccessors[1](Object.keys(this.#columnValueGetters).indexOf(column)),
      "sorting",
    );
    unawaited(this.#sortOrderStorage.isAscendingAccessors[1](this.isAscending), "sorting");
  }

  sortRows(rows: readonly T[]): T[] {
    const getValue = this.#columnValueGetters[this.columnName]!;
    const direction = this.isAscending ? 1 : -1;
    return rows.toSorted((one, other) => direction * compareValues(getValue(one), getValue(other)));
  }
}
