import type { ItemType } from "../../models/items/item_type.ts";
import type { Item } from "../../models/items/items_model.ts";
import { isWeaponOrArmor, QuickItem, weaponAndArmorTypes } from "../../models/items/quick_item.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import type { ItemsById } from "../items/item_catalogue.ts";

const consumableTypes: readonly ItemType[] = [
  "ALCOHOL",
  "BOOSTER",
  "CANDY",
  "DRUG",
  "ENERGY_DRINK",
  "MEDICAL",
  "SUPPLY_PACK",
];
/** Lower-case names of usable items whose item type suggests that they can't be used. */
export const extraUsableItemNames = ["box of tissues", "donator pack"];

const loadoutItems = Array.from({ length: 9 }, (_, n) => {
  const name = `Loadout ${n + 1}`;
  const description = `Activates loadout ${n + 1}`;
  return QuickItem.create({ name, description, isLoadout: true, loadoutNumber: n + 1, loadoutName: name });
});
const factionRefillItems = [
  QuickItem.create({
    name: "Faction energy refill",
    description: "Refills energy with faction points",
    isEnergyPoints: true,
  }),
  QuickItem.create({
    name: "Faction nerve refill",
    description: "Refills nerve with faction points",
    isNervePoints: true,
  }),
];

/**
 * Settings of the two lists of quick items: one for the user's own items, one for items from the faction's armoury.
 * `extras` are entries that are no items.
 */
export const quickItemListConfigs = {
  own: {
    key: "kuvo_quickItemsList_v2",
    extras: loadoutItems,
    types: [...consumableTypes, ...weaponAndArmorTypes, "TEMPORARY"],
  },
  faction: { key: "kuvo_quickItemsListFaction", extras: factionRefillItems, types: [...consumableTypes, "SPECIAL"] },
} as const satisfies Record<string, { key: string; extras: readonly QuickItem[]; types: readonly ItemType[] }>;

export type QuickItemOwner = keyof typeof quickItemListConfigs;

export const canBeEquipped = (item: QuickItem): boolean => isWeaponOrArmor(item) || item.itemType === "TEMPORARY";

/** Returns the name that the user gave to a loadout, else the item's name. */
export const getQuickItemName = (item: QuickItem): string => (item.isLoadout && item.loadoutName) || (item.name ?? "");

/** Converts an item of the game to a quick item. Returns undefined if the list doesn't accept such items. */
export function convertCatalogueItemIfAllowed(
  owner: QuickItemOwner,
  id: string,
  item: Item | undefined,
): QuickItem | undefined {
  const types: readonly ItemType[] = quickItemListConfigs[owner].types;
  if (!item?.name || !item.type) return undefined;
  if (!types.includes(item.type) && !extraUsableItemNames.includes(item.name.toLowerCase())) return undefined;
  return QuickItem.create({
    number: Number(id),
    name: item.name,
    description: HtmlParser.fix(item.description ?? ""),
    itemType: item.type,
    inventory: null,
  });
}

/** Returns all items of the game that the list accepts, sorted by name. */
export const listAllAllowedQuickItems = (owner: QuickItemOwner, items: ItemsById): QuickItem[] =>
  [...items]
    .flatMap(([id, item]) => convertCatalogueItemIfAllowed(owner, id, item) ?? [])
    .sort((one, other) => (one.name! < other.name! ? -1 : 1));
