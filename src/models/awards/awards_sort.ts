import type { Award } from "./award.ts";

type GetSortValue = (award: Award) => number | string;

/**
 * The sort orders for the list of awards, in menu order: menu text, value to compare, and direction. The menu texts of
 * `rarityAsc` and `rarityDesc` contradict their names, which can't be changed because settings store them.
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

/** Returns a sorted copy of the awards. Awards with equal values keep their previous order. */
export function sortAwards(awards: readonly Award[], type: AwardsSortType): Award[] {
  const [, getValue, direction] = sortOrders[type] as readonly [string, GetSortValue, number];
  const sortedEntries = awards.map((award) => ({ award, value: getValue(award) }));
  sortedEntries.sort((one, other) => (one.value < other.value ? -direction : one.value > other.value ? direction : 0));
  const sortedAwards = sortedEntries.map(({ award }) => award);
  // Moves awards whose remaining days are unknown to the end, after those that the user will never get (infinite days).
  if (type !== "daysAsc") return sortedAwards;
  return [
    ...sortedAwards.filter(({ daysLeft }) => daysLeft !== null),
    ...sortedAwards.filter(({ daysLeft }) => daysLeft === null),
  ];
}
