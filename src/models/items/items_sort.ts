const sortDescriptions = {
  nameAsc: "Sort by name (asc)",
  nameDes: "Sort by name (des)",
  categoryAsc: "Sort by category (asc)",
  categoryDes: "Sort by category (des)",
  valueAsc: "Sort by value (asc)",
  valueDes: "Sort by value (des)",
  totalValueAsc: "Sort by total value (asc)",
  totalValueDes: "Sort by total value (des)",
  circulationAsc: "Sort by circulation (asc)",
  circulationDes: "Sort by circulation (des)",
  idAsc: "Sort by id (asc)",
  idDes: "Sort by id (des)",
} as const;

export type ItemsSortType = keyof typeof sortDescriptions;

/** The sort orders of the items page, in menu order. */
export const itemsSortTypes = Object.keys(sortDescriptions) as ItemsSortType[];

/** A sort order with its text in the menu of the items page. */
export class ItemsSort {
  readonly type: ItemsSortType | null;
  readonly description: string;

  constructor(type: ItemsSortType | null = null) {
    this.type = type;
    this.description = sortDescriptions[type ?? "nameAsc"];
  }
}
