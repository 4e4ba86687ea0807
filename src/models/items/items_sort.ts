const descriptions = {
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

export type ItemsSortType = keyof typeof descriptions;

/** In the order of the menu. */
export const itemsSortTypes = Object.keys(descriptions) as ItemsSortType[];

/** One entry of the items page's sort menu. */
export class ItemsSort {
  readonly type: ItemsSortType | null;
  readonly description: string;

  constructor(type: ItemsSortType | null = null) {
    this.type = type;
    this.description = descriptions[type ?? "nameAsc"];
  }
}
