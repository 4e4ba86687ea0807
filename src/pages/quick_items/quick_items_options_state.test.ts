import { expect, onTestFinished, test } from "vitest";
import { testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { QuickItemsProvider } from "../../providers/quick_items/quick_items_provider.ts";
import { QuickItemsOptionsState } from "./quick_items_options_state.ts";

test("quick taps on several entries add them all, a second one on the same adds nothing", async () => {
  const platform = await testPlatform();
  onTestFinished(() => platform.end());
  const list = register("QuickItemsProvider", new QuickItemsProvider("own"));
  await list.loaded;
  const state = new QuickItemsOptionsState("own");
  const [first, second] = state.offered;
  await Promise.all([first!, second!, first!].map(state.add));
  expect(list.active.map(({ name }) => name)).toEqual(["Loadout 1", "Loadout 2"]);
  expect(state.offered.filter(state.isLeaving)).toEqual([]);
});
