/*
 * Checks that pages recover by themselves after a failed first load. Each case gets a new test app
 * with a signed-in player, renders one page while the services fail, then repairs them and moves
 * the shared clock on, so that the ticker runs the reload without real waiting.
 */
import { act, cleanup, render, screen } from "@testing-library/react";
import type { ComponentType } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import type { DrawerSection } from "../../models/drawer_section.ts";
import AlertsSettings from "../../pages/alerts/alerts_settings.tsx";
import AwardsPage from "../../pages/awards/awards_page.tsx";
import ItemsPage from "../../pages/items/items_page.tsx";
import LootPage from "../../pages/loot/loot_page.tsx";
import StockMarketAlertsPage from "../../pages/stock_market/stock_market_alerts_page.tsx";
import AttacksPage from "../../pages/targets/attacks_page.tsx";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  await prefs.setAwardsAllowed(true);
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: app.game.firstPlayerApiKey });
  // The call returns an `ApiError` instead of a profile on failure, so a broken setup stops here
  // with its details.
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey: app.game.firstPlayerApiKey, userApiKeyValid: true });
  await app.cloud.signInAnonymously();
});
afterEach(async () => {
  cleanup();
  // Takes back the 31 seconds that a test has added, as the clock is shared by all cases.
  clock.reset();
  await app.end();
});

/** Makes the game and all services answer, or fail with status 502. */
async function setServicesWorking(isWorking: boolean) {
  for (const name of ["api/", "services/", "cloud/"]) {
    const body = JSON.stringify({ on: name, times: isWorking ? 0 : 1000, answer: "502" });
    const url = `http://127.0.0.1:${app.game.port}/control/fault`;
    await app.http.request({ method: "POST", url, headers: { "content-type": "application/json" }, body });
  }
}

test.each<[DrawerSection, ComponentType]>([
  ["chaining", AttacksPage],
  ["items", ItemsPage],
  ["loot", LootPage],
  ["awards", AwardsPage],
  ["stockMarket", StockMarketAlertsPage],
  ["alerts", AlertsSettings],
])("loads the %s page by itself once the services answer again", async (section, Page) => {
  await setServicesWorking(false);
  act(() => the("DrawerPageState").openSection(section));
  render(<Page />);
  // Waits for the failure to show before the repair. Otherwise the first load could still succeed,
  // and no retry would be tested.
  await screen.findByRole("button", { name: "Try again" });
  await setServicesWorking(true);
  // Just over the 30 seconds between retries, so one is due.
  clock.step(31_000);
  act(() => taskTicker.runDueTasks());
  // Includes "Loading", as a retry that is still running doesn't count as success.
  await vi.waitFor(() => expect(screen.queryByRole("button", { name: /Try again|Loading/ })).toBeNull());
  expect(screen.queryByRole("alert")).toBeNull();
});
