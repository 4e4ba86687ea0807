import type { Award } from "./award.ts";

type Value = (award: Award) => number | string;

/** In the order of the menu; stored by their names, two of which tell the other direction than their text. */
const sorts = {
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
} as const satisfies Record<string, readonly [string, Value, 1 | -1]>;

export type AwardsSortType = keyof typeof sorts;
export const awardsSortTypes = Object.keys(sorts) as AwardsSortType[];
export const awardsSortName = (type: AwardsSortType): string => sorts[type][0];

/** Equal ones stay as they stood. */
export function sortAwards(awards: readonly Award[], type: AwardsSortType): Award[] {
  const [, value, way] = sorts[type] as readonly [string, Value, number];
  const order = awards.map((award) => ({ award, value: value(award) }));
  order.sort((one, other) => (one.value < other.value ? -way : one.value > other.value ? way : 0));
  const sorted = order.map(({ award }) => award);
  // Of these nobody knows the end: they come after what has none.
  if (type !== "daysAsc") return sorted;
  return [...sorted.filter(({ daysLeft }) => daysLeft !== null), ...sorted.filter(({ daysLeft }) => daysLeft === null)];
}
