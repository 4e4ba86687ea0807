/*
 * Links the app's item type names with the game's texts. The `ItemType` union and the pairs in
 * `typeValues` both derive from one object, so they can't drift apart.
 */
import { EnumValues } from "../enum_values.ts";

/**
 * Stored quick items contain these texts, not the keys: `SUPPLY_PACK` is written as "Supply Pack".
 */
const gameTextsByType = {
  ALCOHOL: "Alcohol",
  ARTIFACT: "Artifact",
  BOOK: "Book",
  BOOSTER: "Booster",
  CANDY: "Candy",
  CAR: "Car",
  CLOTHING: "Clothing",
  COLLECTIBLE: "Collectible",
  DEFENSIVE: "Defensive",
  DRUG: "Drug",
  ENERGY_DRINK: "Energy Drink",
  ENHANCER: "Enhancer",
  FLOWER: "Flower",
  JEWELRY: "Jewelry",
  MATERIAL: "Material",
  MEDICAL: "Medical",
  MELEE: "Melee",
  OTHER: "Other",
  PLUSHIE: "Plushie",
  PRIMARY: "Primary",
  SECONDARY: "Secondary",
  SPECIAL: "Special",
  SUPPLY_PACK: "Supply Pack",
  TEMPORARY: "Temporary",
  TOOL: "Tool",
  UNUSED: "Unused",
} as const;

export type ItemType = keyof typeof gameTextsByType;

/** The game's texts for the item types. */
export const typeValues = new EnumValues<ItemType>(
  Object.entries(gameTextsByType).map(([type, text]) => [text, type as ItemType]),
);
