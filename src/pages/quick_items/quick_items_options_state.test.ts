import { expect, onTestFinished, test } from "vitest";
import { testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { QuickItemsProvider } from "../../providers/quick_items/quick_items_provider.ts";
import { recordToasts } from "../../utils/testing.ts";
import { QuickItemsOptionsState } from "./quick_items_options_state.ts";

test("what is added keeps its place until the page is opened again, and what was removed comes back to its own", async () => {
  const platform = await testPlatform();
  onTestFinished(() => platform.end());
  const list = register("QuickItemsProvider", new QuickItemsProvider("own"));
  await list.loaded;
  const state = new QuickItemsOptionsState("own");
  const before = state.offered;
  state.add(before[0]!);
  state.add(before[1]!);
  expect(list.active.map(({ name }) => name)).toEqual(["Loadout 1", "Loadout 2"]);
  expect(state.offered).toEqual(before);
  expect(new QuickItemsOptionsState("own").offered).toEqual(before.slice(2));

  // By mistake.
  const toasts = recordToasts(({ action }) => action);
  const chosen = list.active;
  state.remove(chosen[0]!);
  expect(list.active).toEqual(chosen.slice(1));
  toasts[0]!.run();
  expect(list.active).toEqual(chosen);

  // Phones put a blank behind a word that they complete.
  state.setSearch("OUT 9 ");
  expect(state.offered.map(({ name }) => name)).toEqual(["Loadout 9"]);
});
