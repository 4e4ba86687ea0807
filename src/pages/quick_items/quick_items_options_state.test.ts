/*
 * Drives `QuickItemsOptionsState` for the personal list against a real provider, without rendering
 * the page. One test walks through adding, reopening, removing with undo and searching, and each
 * step builds on the list that the previous one left.
 */
import { expect, onTestFinished, test } from "vitest";
import { createTestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { QuickItemsProvider } from "../../providers/quick_items/quick_items_provider.ts";
import { recordToasts } from "../../utils/testing.ts";
import { QuickItemsOptionsState } from "./quick_items_options_state.ts";

test("keeps added items in the list until the page is reopened, and restores removed items at their old position", async () => {
  const platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  const quickItemList = registerAndInitInstance("QuickItemsProvider", new QuickItemsProvider("own"));
  await quickItemList.whenLoaded;
  const state = new QuickItemsOptionsState("own");
  const itemsBefore = state.addableItemsMatchingSearch;
  state.addItem(itemsBefore[0]!);
  state.addItem(itemsBefore[1]!);
  expect(quickItemList.quickItems.map(({ name }) => name)).toEqual(["Loadout 1", "Loadout 2"]);
  expect(state.addableItemsMatchingSearch).toEqual(itemsBefore);
  // A second state stands for a reopened page. It has no record of the items added earlier, so the
  // two active loadouts drop out of its list.
  expect(new QuickItemsOptionsState("own").addableItemsMatchingSearch).toEqual(itemsBefore.slice(2));

  // Removes an item and restores it with the toast's Undo button.
  const toasts = recordToasts(({ action }) => action);
  const activeItems = quickItemList.quickItems;
  state.removeItemWithUndo(activeItems[0]!);
  expect(quickItemList.quickItems).toEqual(activeItems.slice(1));
  // Undo passes the index from before the removal, here 0, so the item returns to the front, not
  // the end.
  toasts[0]!.run();
  expect(quickItemList.quickItems).toEqual(activeItems);

  // Types a trailing space, which phone keyboards add after a completed word.
  state.setSearchText("OUT 9 ");
  // The search becomes "out 9" after trimming and lowercasing, which "loadout 9" contains.
  expect(state.addableItemsMatchingSearch.map(({ name }) => name)).toEqual(["Loadout 9"]);
});
