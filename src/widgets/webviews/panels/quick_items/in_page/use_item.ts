import type { createItemIdFinder } from "./id_finder.ts";
import type { ItemTools } from "./item_tools.ts";
import type { createResponseBox } from "./response_box.ts";

/** A request to the game that uses, equips or refills something. */
export interface ItemRequest {
  path: string;
  formFields: Record<string, string>;
  /** An item whose current id has to be found and sent along. */
  item?: { number: string; name: string; lastKnownId: string };
}

/** Runs in the game's web pages. Uses, equips or refills one quick item and shows the game's response. */
export async function useItem(
  tools: ItemTools,
  createFinder: typeof createItemIdFinder,
  createBox: typeof createResponseBox,
  use: ItemRequest,
) {
  const { sendTapRequest, showError, refreshEquippedItems, callApp } = tools;
  const findId = createFinder(tools);
  const showResponse = createBox();

  const sendItemRequest = async ({ path, formFields, item }: ItemRequest) => {
    if (item) {
      const id = await findId(item);
      if (!id) return showError(`Item ${item.name} not found`);
      if (id !== item.lastKnownId) void callApp("updateQuickItemInstanceId", item.number, id);
      formFields.id = id;
    }
    const reply = await sendTapRequest(path, formFields);
    if (reply === null) return;
    if (reply.includes("Wrong itemID")) return showError("Wrong item ID - please update your quick items!");
    if (formFields.action === "equip") refreshEquippedItems();
    // Shows "Not available" for items of the faction, as this response means that none are left.
    const responseText = formFields.fac ? reply.replaceAll("This item has already been used", "Not available") : reply;
    showResponse(responseText, (another = formFields.itemID ?? "", isOfFaction) =>
      sendItemRequest({
        path: "item.php",
        formFields: { step: "useItem", itemID: another, item: another, ...(isOfFaction && { fac: "1" }) },
      }),
    );
  };
  await sendItemRequest(use);
}
