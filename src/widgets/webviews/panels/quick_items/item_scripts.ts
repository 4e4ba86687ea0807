import type { QuickItem } from "../../../../models/items/quick_item.ts";
import { platform } from "../../../../platform/platform.ts";
import { isPiece, isRefill, type QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import { answerBox } from "./in_page/answer_box.ts";
import { changeLoadout } from "./in_page/change_loadout.ts";
import { idFinder } from "./in_page/id_finder.ts";
import { type ItemTools, itemTools } from "./in_page/item_tools.ts";
import { type ItemUse, useItem } from "./in_page/use_item.ts";

const tools = () => `(${itemTools})(${JSON.stringify(platform().config.bridge.object)})`;

/** By the time that a script runs, its page may have gone to another site. */
const inGame = (script: string) =>
  `location.origin === ${JSON.stringify(new URL(platform().config.gameSite).origin)} ? ${script} : null`;

/** A script of `in_page/` with what it is given. */
export const itemScript = <A extends unknown[]>(script: (tools: ItemTools, ...args: A) => unknown, ...args: A) =>
  inGame(`(${script})(${[tools(), ...args.map((one) => JSON.stringify(one))].join(", ")})`);

/** What a tap on an entry asks the game for; null: the app doesn't know which piece it is. */
function requestOf(item: QuickItem, owner: QuickItemOwner): ItemUse | null {
  const number = String(item.number);
  if (isRefill(item)) {
    return { path: "factions.php", sent: { step: `armouryRefill${item.isEnergyPoints ? "Energy" : "Nerve"}` } };
  }
  if (owner === "faction") return { path: "item.php", sent: { step: "useItem", itemID: number, fac: "1" } };
  const known = item.instanceId ?? "";
  const equip = { step: "actionForm", confirm: "1", action: "equip", id: known };
  if (isPiece(item)) return known ? { path: "item.php", sent: equip } : null;
  if (item.itemType === "TEMPORARY") {
    return { path: "item.php", sent: equip, item: { number, name: item.name ?? "", known } };
  }
  return { path: "item.php", sent: { step: "useItem", itemID: number, item: number } };
}

export function scriptOf(item: QuickItem, owner: QuickItemOwner): string | null {
  if (item.isLoadout) return itemScript(changeLoadout, item.loadoutNumber!);
  const request = requestOf(item, owner);
  if (!request) return null;
  const given = `(${idFinder})(tools), (${answerBox})(), ${JSON.stringify(request)}`;
  return inGame(`((tools) => (${useItem})(tools, ${given}))(${tools()})`);
}
