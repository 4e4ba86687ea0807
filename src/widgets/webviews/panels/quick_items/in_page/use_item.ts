import type { answerBox } from "./answer_box.ts";
import type { idFinder } from "./id_finder.ts";
import type { ItemTools } from "./item_tools.ts";

/** One request to the game. */
export interface ItemUse {
  path: string;
  sent: Record<string, string>;
  /** Whose present id goes with it. */
  item?: { number: string; name: string; known: string };
}

/** Uses, equips or refills once, and shows the game's answer in the page. */
export async function useItem(tools: ItemTools, finder: typeof idFinder, box: typeof answerBox, use: ItemUse) {
  const { askForTap, say, showWorn, tell } = tools;
  const findId = finder(tools);
  const show = box();

  const run = async ({ path, sent, item }: ItemUse) => {
    if (item) {
      const id = await findId(item);
      if (!id) return say(`Item ${item.name} not found`);
      if (id !== item.known) void tell("updateQuickItemInstanceId", item.number, id);
      sent.id = id;
    }
    const reply = await askForTap(path, sent);
    if (reply === null) return;
    if (reply.includes("Wrong itemID")) return say("Wrong item ID - please update your quick items!");
    if (sent.action === "equip") showWorn();
    // What the faction has none left of isn't the player's doing.
    const said = sent.fac ? reply.replaceAll("This item has already been used", "Not available") : reply;
    show(said, (another = sent.itemID ?? "", isOfFaction) =>
      run({
        path: "item.php",
        sent: { step: "useItem", itemID: another, item: another, ...(isOfFaction && { fac: "1" }) },
      }),
    );
  };
  await run(use);
}
