import type { createUpToDateItemIdFinder } from "./id_finder.ts";
import type { ItemTools } from "./item_tools.ts";
import type { createShowResponseFunction } from "./response_presenter.ts";

/** A request to the game that uses, equips or refills something. */
export interface ItemRequest {
  path: string;
  formFields: Record<string, string>;
  /** Set for an item whose id changes with each use. Its current id is searched for and added to `formFields`. */
  itemToFind?: { catalogueId: string; name: string; lastKnownId: string };
}

/** Runs in the game's web pages. Uses, equips or refills one quick item and shows the game's response. */
export async function useItem(
  tools: ItemTools,
  createFinder: typeof createUpToDateItemIdFinder,
  createPresenter: typeof createShowResponseFunction,
  request: ItemRequest,
) {
  const { sendTapRequest, showError, refreshEquippedItems, callApp } = tools;
  const findId = createFinder(tools);
  const showResponse = createPresenter();

  const sendItemRequest = async ({ path, formFields, itemToFind }: ItemRequest) => {
    if (itemToFind) {
      const id = await findId(itemToFind);
      if (!id) return showError(`Item ${itemToFind.name} not found`);
      if (id !== itemToFind.lastKnownId) void callApp("updateQuickItemInstanceId", itemToFind.catalogueId, id);
      formFields.id = id;
    }
    const reply = await sendTapRequest(path, formFields);
    void callApp("quickItemAnswered");
    if (reply === null) return;
    if (reply.includes("Wrong itemID")) return showError("Wrong item ID - please update your quick items!");
    if (formFields.action === "equip") refreshEquippedItems();
    // Shows "Not available" for items of the faction, as this response means that none are left.
    const responseText = formFields.fac ? reply.replaceAll("This item has already been used", "Not available") : reply;
    showResponse(responseText, (otherItemId = formFields.itemID ?? "", isOfFaction) =>
      sendItemRequest({
        path: "item.php",
        formFields: { step: "useItem", itemID: otherItemId, item: otherItemId, ...(isOfFaction && { fac: "1" }) },
      }),
    );
  };
  await sendItemRequest(request);
}
