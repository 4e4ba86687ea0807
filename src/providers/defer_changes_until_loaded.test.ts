/*
 * Checks that changes made right after construction survive the loading of stored choices, for the
 * war controller and for the target list's settings. Each part stores choices, creates the object,
 * changes it without waiting, then polls until stored and new values are combined.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerAndInitInstance } from "../config/registry.ts";
import { prefs } from "../services/prefs.ts";
import { SettingsProvider } from "./settings_provider.ts";
import { TargetListSettings } from "./targets/target_list_settings.ts";
import { WarController } from "./war/war_controller.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  registerAndInitInstance("UserController", { playerId: 7 } as never);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
});
afterEach(() => platform.end());

test("applies and stores changes that the player makes before the stored choices are loaded", async () => {
  await prefs.setFilterListInWars(["same country"]);
  await prefs.setCountryFilterInWars(true);
  await prefs.setShowChainWidgetInWars(false);
  await prefs.setWarSettings({ ...(await prefs.getWarSettings()), weightLife: 0.5 });
  const warController = new WarController();
  // No `await` separates these changes from the constructor, so the stored choices can't have
  // arrived yet.
  warController.setOnlineFilter(2);
  warController.toggleChainWidget();
  warController.changeSettings({ weightStats: 1 });
  warController.sortTargets("nameAsc");
  // "same country" comes from the stored list, and "offline" from the online filter 2 set above.
  await expect.poll(() => warController.activeFilters).toEqual(["same country", "offline"]);
  expect(warController).toMatchObject({ countryFilterActive: true, onlineFilterStatus: 2, showChainWidget: false });
  // The change is merged into the stored settings: `weightLife` keeps its stored 0.5 while
  // `weightStats` becomes 1.
  expect(warController.warSettings).toMatchObject({ weightLife: 0.5, weightStats: 1 });
  expect([await prefs.getOnlineFilterInWars(), await prefs.getWarMembersSort()]).toEqual([2, "nameAsc"]);

  await prefs.setTargetsSortFavorites(["TargetSortType.nameAsc"]);
  const targetListSettings = new TargetListSettings();
  targetListSettings.toggleFavoriteSort("levelAsc");
  targetListSettings.setFilterColorsOut(["red"]);
  await expect.poll(() => targetListSettings.colorFilterOut).toEqual(["red"]);
  // The toggled sort is added after the stored one, which shows that the toggle ran on the loaded
  // list and not on an empty one.
  expect(targetListSettings.sortFavorites).toEqual(["TargetSortType.nameAsc", "TargetSortType.levelAsc"]);
  expect(await prefs.getTargetsColorFilter()).toEqual(["red"]);
});
