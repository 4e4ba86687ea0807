import type { Award } from "./award.ts";

type GetSortValue = (award: Award) => number | string;

/**
 * Orders for the list of awards, as in the menu. `rarityAsc` and `rarityDesc` mean the opposite of their menu texts,
 * but can't be renamed, because settings store the names.
 */
const sortOrders = {
  percentageDes: ["Sort by % (des)", ({ achieve }) => achieve, -1],
  percentageAsc: ["Sort by % (asc)", ({ achieve }) => achieve, 1],
  categoryDes: ["Sort by category (des)", ({ group }) => group, -1],
  categoryAsc: ["Sort by category (asc)", ({ group }) => group, 1],
  nameDes: ["Sort by name (des)", ({ name }) => name, -1],
  nameAsc: ["Sort by name (asc)", ({ name }) => name, 1],
  rarityAsc: ["Sort by rarity (des)", ({ circulation }) => circulation, -1],
  rarityDesc: ["Sort by rarity (asc)", ({ circulation }) => circulation, 1],
  daysAsc: ["Sort by days left (asc)", ({ daysLeft }) => daysLeft ?? Number.POSITIVE_INFINITY, 1],
  daysDes: ["Sort by days left (des)", ({ daysLeft }) => daysLeft ?? -1, -1],
} as const satisfies Record<string, readonly [string, GetSortValue, 1 | -1]>;

export type AwardsSortType = keyof typeof sortOrders;
export const awardsSortTypes = Object.keys(sortOrders) as AwardsSortType[];
export const getAwardsSortLabel = (type: AwardsSortType): string => sortOrders[type][0];

/** Returns the awards in this order. Equal awards keep their previous order. */
export function sortAwards(awards: readonly Award[], type: AwardsSortType): Award[] {
  const [, getValue, direction] = sortOrders[type] as readonly [string, GetSortValue, number];
  const sortedEntries = awards.map((award) => ({ award, value: getValue(award) }));
  sortedEntries.sort((one, other) => (one.value < other.value ? -direction : one.value > other.value ? direction : 0));
  const sortedAwards = sortedEntries.map(({ award }) => award);
  // Moves awards with an unknown number of days to the end, after those that will never be reached.
  if (type !== "daysAsc") return sortedAwards;
  return [
    ...sortedAwards.filter(({ daysLeft }) => daysLeft !== null),
    ...sortedAwards.filter(({ daysLeft }) => daysLeft === null),
  ];
}
