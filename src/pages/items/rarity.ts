/*
 * Turns the number of copies of an item in circulation into a label and an icon. The lookup takes
 * the first row whose minimum the count reaches, so the rows must stay sorted from highest to
 * lowest: 3,000 fails 500,000 and 5,000 and stops at 2,500, "Uncommon". A count of 0 reaches no
 * row and gives undefined.
 */
import {
  mdiCircleOutline,
  mdiCircleSlice2,
  mdiCircleSlice4,
  mdiDiamond,
  mdiDiamondStone,
  mdiStarFourPoints,
  mdiStarFourPointsOutline,
} from "@mdi/js";

interface CirculationRarity {
  label: string;
  icon: string;
}

/** Minimum circulation for each rarity, highest first. */
const raritiesByMinCirculation: readonly [minCirculation: number, rarity: CirculationRarity][] = [
  [500_000, { label: "Very common", icon: mdiCircleOutline }],
  [5_000, { label: "Common", icon: mdiCircleOutline }],
  [2_500, { label: "Uncommon", icon: mdiCircleSlice2 }],
  [1_000, { label: "Limited", icon: mdiCircleSlice4 }],
  [500, { label: "Rare", icon: mdiDiamondStone }],
  [100, { label: "Very rare", icon: mdiDiamond }],
  [2, { label: "Extremely rare", icon: mdiStarFourPointsOutline }],
  [1, { label: "One of a kind", icon: mdiStarFourPoints }],
];

/** Returns an item's rarity, or undefined if none are in circulation. */
export const getRarityForCirculation = (circulation: number): CirculationRarity | undefined =>
  raritiesByMinCirculation.find(([minCirculation]) => circulation >= minCirculation)?.[1];
