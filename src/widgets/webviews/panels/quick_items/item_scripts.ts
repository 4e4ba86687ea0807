import type { QuickItem } from "../../../../models/items/quick_item.ts";
import { platform } from "../../../../platform/platform.ts";
import { isRefill, isWeaponOrArmor, type QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import { answerBox } from "./in_page/answer_box.ts";
import { changeLoadout } from "./in_page/change_loadout.ts";
import { idFinder } from "./in_page/id_finder.ts";
import { type ItemTools, itemTools } from "./in_page/item_tools.ts";
import { type ItemUse, useItem } from "./in_page/use_item.ts";

const textOf = (given: unknown) => (typeof given === "function" ? `(${given})` : JSON.stringify(given));

/**
 * Returns a script from `in_page/` as text, with its arguments. Functions among the arguments can't use anything
 * outside themselves either.
 */
export function itemScript<A extends unknown[]>(script: (tools: ItemTools, ...args: A) => unknown, ...args: A) {
  const { bridge, gameSite } = platform().config;
  const tools = `(${itemTools})(${textOf(bridge.object)})`;
  // The web page may have changed to another site before the script runs.
  const isInGame = `location.origin === ${textOf(new URL(gameSite).origin)}`;
  return `${isInGame} ? (${script})(${[tools, ...args.map(textOf)].join(", ")}) : null`;
}

/** Returns the request that a tap on a quick item sends, or null if the item's id is unknown. */
function requestOf(item: QuickItem, owner: QuickItemOwner): ItemUse | null {
  const number = String(item.number);
  if (isRefill(item)) {
    return { path: "factions.php", sent: { step: `armouryRefill${item.isEnergyPoints ? "Energy" : "Nerve"}` } };
  }
  if (owner === "faction") return { path: "item.php", sent: { step: "useItem", itemID: number, fac: "1" } };
  const known = item.instanceId ?? "";
  const equip = { step: "actionForm", confirm: "1", action: "equip", id: known };
  if (isWeaponOrArmor(item)) return known ? { path: "item.php", sent: equip } : null;
  if (item.itemType === "TEMPORARY") {
    return { path: "item.php", sent: equip, item: { number, name: item.name ?? "", known } };
  }
  return { path: "item.php", sent: { step: "useItem", itemID: number, item: number } };
}

export function scriptOf(item: QuickItem, owner: QuickItemOwner): string | null {
  if (item.isLoadout) return itemScript(changeLoadout, item.loadoutNumber!);
  const request = requestOf(item, owner);
  return request && itemScript(useItem, idFinder, answerBox, request);
}
