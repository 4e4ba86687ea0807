import type { ItemType } from "../../models/items/item_type.ts";
import type { Item } from "../../models/items/items_model.ts";
import { QuickItem } from "../../models/items/quick_item.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import type { Items } from "../items/item_catalogue.ts";

const consumed: readonly ItemType[] = ["ALCOHOL", "BOOSTER", "CANDY", "DRUG", "ENERGY_DRINK", "MEDICAL", "SUPPLY_PACK"];
const worn: readonly ItemType[] = ["PRIMARY", "SECONDARY", "MELEE", "DEFENSIVE"];
/** The game counts them among others that can't be used. */
export const alsoUsed = ["box of tissues", "donator pack"];

const loadouts = Array.from({ length: 9 }, (_, n) => {
  const name = `Loadout ${n + 1}`;
  const description = `Activates loadout ${n + 1}`;
  return QuickItem.create({ name, description, isLoadout: true, loadoutNumber: n + 1, loadoutName: name });
});
const refills = [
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

/** The player's two lists, by whose items they use, with what differs between them. */
export const quickItemLists = {
  own: { key: "kuvo_quickItemsList_v2", extras: loadouts, types: [...consumed, ...worn, "TEMPORARY"] },
  faction: { key: "kuvo_quickItemsListFaction", extras: refills, types: [...consumed, "SPECIAL"] },
} as const satisfies Record<string, { key: string; extras: readonly QuickItem[]; types: readonly ItemType[] }>;

export type QuickItemOwner = keyof typeof quickItemLists;

/** Weapons and armour: each piece counts by itself, and the game knows it by an id of its own. */
export const isPiece = ({ itemType }: QuickItem): boolean => itemType !== null && worn.includes(itemType);

export const isEquipped = (item: QuickItem): boolean => isPiece(item) || item.itemType === "TEMPORARY";

export const isRefill = ({ isEnergyPoints, isNervePoints }: QuickItem): boolean => isEnergyPoints || isNervePoints;

/** As the player calls it. */
export const nameOf = (item: QuickItem): string => (item.isLoadout && item.loadoutName) || (item.name ?? "");

/** Entries with the same one are one: a list never holds both. */
export function keyOf(item: QuickItem): string {
  if (item.isLoadout) return `loadout ${item.loadoutNumber}`;
  if (isRefill(item)) return item.isEnergyPoints ? "energy" : "nerve";
  return isPiece(item) ? `${item.number} ${item.instanceId ?? ""}` : `${item.number}`;
}

/** An item of the game as an entry of the list; undefined: it is none for it. */
export function entryOf(owner: QuickItemOwner, id: string, item: Item | undefined): QuickItem | undefined {
  const types: readonly ItemType[] = quickItemLists[owner].types;
  if (!item?.name || !item.type) return undefined;
  if (!types.includes(item.type) && !alsoUsed.includes(item.name.toLowerCase())) return undefined;
  return QuickItem.create({
    number: Number(id),
    name: item.name,
    description: HtmlParser.fix(item.description ?? ""),
    itemType: item.type,
    inventory: null,
  });
}

/** All that the game has for the list, by name. */
export const entriesOf = (owner: QuickItemOwner, items: Items): QuickItem[] =>
  [...items]
    .flatMap(([id, item]) => entryOf(owner, id, item) ?? [])
    .sort((one, other) => (one.name! < other.name! ? -1 : 1));
