import type { createIdFinder } from "./id_finder.ts";
import type { ItemTools } from "./item_tools.ts";
import type { createResponseBox } from "./response_box.ts";

/** A request to the game that uses, equips or refills something. */
export interface ItemRequest {
  path: string;
  sent: Record<string, string>;
  /** An item whose current id has to be found and sent along. */
  item?: { number: string; name: string; known: string };
}

/** Runs in the game's web pages. Uses, equips or refills one quick item and shows the game's response. */
export async function useItem(
  tools: ItemTools,
  finder: typeof createIdFinder,
  box: typeof createResponseBox,
  use: ItemRequest,
) {
  const { sendTapRequest, showError, refreshEquippedItems, callApp } = tools;
  const findId = finder(tools);
  const show = box();

  const run = async ({ path, sent, item }: ItemRequest) => {
    if (item) {
      const id = await findId(item);
      if (!id) return showError(`Item ${item.name} not found`);
      if (id !== item.known) void callApp("updateQuickItemInstanceId", item.number, id);
      sent.id = id;
    }
    const reply = await sendTapRequest(path, sent);
    if (reply === null) return;
    if (reply.includes("Wrong itemID")) return showError("Wrong item ID - please update your quick items!");
    if (sent.action === "equip") refreshEquippedItems();
    // For items of the faction, this response means that none are left.
    const responseText = sent.fac ? reply.replaceAll("This item has already been used", "Not available") : reply;
    show(responseText, (another = sent.itemID ?? "", isOfFaction) =>
      run({
        path: "item.php",
        sent: { step: "useItem", itemID: another, item: another, ...(isOfFaction && { fac: "1" }) },
      }),
    );
  };
  await run(use);
}
