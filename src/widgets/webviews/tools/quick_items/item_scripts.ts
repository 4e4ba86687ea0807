import { isFactionRefill, isWeaponOrArmor, type QuickItem } from "../../../../models/items/quick_item.ts";
import { platform } from "../../../../platform/platform.ts";
import type { QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import { changeLoadout } from "./in_page/change_loadout.ts";
import { createUpToDateItemIdFinder } from "./in_page/id_finder.ts";
import { createItemTools, type ItemTools } from "./in_page/item_tools.ts";
import { createShowResponseFunction } from "./in_page/response_presenter.ts";
import { type ItemRequest, useItem } from "./in_page/use_item.ts";

const argumentToScriptText = (given: unknown) => (typeof given === "function" ? `(${given})` : JSON.stringify(given));

/**
 * Returns a script from `in_page/` as text, with its arguments. Functions among the arguments can't use anything
 * outside themselves either.
 */
export function createScriptWithItemTools<A extends unknown[]>(
  script: (tools: ItemTools, ...args: A) => unknown,
  ...args: A
) {
  const { bridge, gameSite } = platform().config;
  const toolsScript = `(${createItemTools})(${argumentToScriptText(bridge.object)})`;
  // Checks the site, as the web page may have changed to another one before the script runs.
  const isGameSiteScript = `location.origin === ${argumentToScriptText(new URL(gameSite).origin)}`;
  return `${isGameSiteScript} && (${script})(${[toolsScript, ...args.map(argumentToScriptText)].join(", ")})`;
}

/** Returns the request that a tap on a quick item sends, or null if the item's id is unknown. */
function createItemRequest(item: QuickItem, owner: QuickItemOwner): ItemRequest | null {
  const number = String(item.number);
  if (isFactionRefill(item)) {
    return { path: "factions.php", formFields: { step: `armouryRefill${item.isEnergyPoints ? "Energy" : "Nerve"}` } };
  }
  if (owner === "faction") return { path: "item.php", formFields: { step: "useItem", itemID: number, fac: "1" } };
  const knownId = item.instanceId ?? "";
  const equipFields = { step: "actionForm", confirm: "1", action: "equip", id: knownId };
  if (isWeaponOrArmor(item)) return knownId ? { path: "item.php", formFields: equipFields } : null;
  if (item.itemType === "TEMPORARY") {
    return {
      path: "item.php",
      formFields: equipFields,
      itemToFind: { catalogueId: number, name: item.name ?? "", lastKnownId: knownId },
    };
  }
  return { path: "item.php", formFields: { step: "useItem", itemID: number, item: number } };
}

export function createUseItemScript(item: QuickItem, owner: QuickItemOwner): string | null {
  if (item.isLoadout) return createScriptWithItemTools(changeLoadout, item.loadoutNumber!);
  const request = createItemRequest(item, owner);
  return request && createScriptWithItemTools(useItem, createUpToDateItemIdFinder, createShowResponseFunction, request);
}
