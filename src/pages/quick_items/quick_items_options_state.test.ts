import { expect, onTestFinished, test } from "vitest";
import { testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { QuickItemsProvider } from "../../providers/quick_items/quick_items_provider.ts";
import { recordToasts } from "../../utils/testing.ts";
import { QuickItemsOptionsState } from "./quick_items_options_state.ts";

test("keeps added items in the list until the page is reopened, and restores removed items at their old position", async () => {
  const platform = await testPlatform();
  onTestFinished(() => platform.end());
  const list = register("QuickItemsProvider", new QuickItemsProvider("own"));
  await list.loaded;
  const state = new QuickItemsOptionsState("own");
  const before = state.availableItems;
  state.add(before[0]!);
  state.add(before[1]!);
  expect(list.active.map(({ name }) => name)).toEqual(["Loadout 1", "Loadout 2"]);
  expect(state.availableItems).toEqual(before);
  expect(new QuickItemsOptionsState("own").availableItems).toEqual(before.slice(2));

  // Removes an item and restores it with the toast's Undo button.
  const toasts = recordToasts(({ action }) => action);
  const chosen = list.active;
  state.remove(chosen[0]!);
  expect(list.active).toEqual(chosen.slice(1));
  toasts[0]!.run();
  expect(list.active).toEqual(chosen);

  // Phone keyboards add a space after a completed word.
  state.setSearch("OUT 9 ");
  expect(state.availableItems.map(({ name }) => name)).toEqual(["Loadout 9"]);
});
