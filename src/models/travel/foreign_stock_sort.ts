/** The sort orders of the foreign market, in menu order. */
export const stockSortOptions = [
  ["country", "Sort by country"],
  ["name", "Sort by name"],
  ["type", "Sort by type"],
  ["quantity", "Sort by quantity (abroad)"],
  ["price", "Sort by price"],
  ["value", "Sort by value"],
  ["profit", "Sort by profit"],
  ["arrivalTime", "Sort by arrival time"],
  ["rarity", "Sort by rarity"],
] as const;

export type StockSortType = (typeof stockSortOptions)[number][0];
