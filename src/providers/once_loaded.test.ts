/*
 * Checks that changes made right after construction are combined with the stored choices instead
 * of being lost or overwriting them. It fills the preferences first, creates the object, calls its
 * setters at once and then polls until the merged result appears. The last reads go back to the
 * preferences to show that the changes were stored too.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { register } from "../config/registry.ts";
import { prefs } from "../services/prefs.ts";
import { SettingsProvider } from "./settings_provider.ts";
import { TargetListSettings } from "./targets/target_list_settings.ts";
import { WarController } from "./war/war_controller.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
  register("UserController", { playerId: 7 } as never);
  register("SettingsProvider", new SettingsProvider());
});
afterEach(() => platform.end());

test("applies and stores changes that the player makes before the stored choices are loaded", async () => {
  await prefs.setFilterListInWars(["same country"]);
  await prefs.setCountryFilterInWars(true);
  await prefs.setShowChainWidgetInWars(false);
  await prefs.setWarSettings({ ...(await prefs.getWarSettings()), weightLife: 0.5 });
  const war = new WarController();
  // No await separates the constructor from these calls, so no stored value can have arrived yet.
  war.setOnlineFilter(2);
  war.toggleChainWidget();
  war.changeSettings({ weightStats: 1 });
  war.sortTargets("nameAsc");
  await expect.poll(() => war.activeFilters).toEqual(["same country", "offline"]);
  expect(war).toMatchObject({ countryFilterActive: true, onlineFilterStatus: 2, showChainWidget: false });
  // The stored 0.5 survives although `changeSettings` was called before it was loaded, so the
  // change replaces only the weight it names.
  expect(war.warSettings).toMatchObject({ weightLife: 0.5, weightStats: 1 });
  expect([await prefs.getOnlineFilterInWars(), await prefs.getWarMembersSort()]).toEqual([2, "nameAsc"]);

  await prefs.setTargetsSortFavorites(["TargetSortType.nameAsc"]);
  const choices = new TargetListSettings();
  choices.toggleFavoriteSort("levelAsc");
  choices.setFilterColorsOut(["red"]);
  await expect.poll(() => choices.colorFilterOut).toEqual(["red"]);
  // The favorite toggled early is appended to the stored one rather than replacing the list.
  expect(choices.sortFavorites).toEqual(["TargetSortType.nameAsc", "TargetSortType.levelAsc"]);
  expect(await prefs.getTargetsColorFilter()).toEqual(["red"]);
});
