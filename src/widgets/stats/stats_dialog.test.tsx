/*
 * Renders the stats dialog on a test platform and checks which tabs it has, which one is open and
 * what the panels say. Spy reports take the path through storage: they are written to the
 * platform's settings as JSON, and a new `SpiesController` loads them before the dialog is
 * rendered. Answers of the game's API are mocked in the test that needs them.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { OtherProfileAdapter } from "../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { SpiesController } from "../../providers/spies/spies_controller.ts";
import { ProfileCache } from "../../providers/strength/profile_cache.ts";
import type { ProfileSummary } from "../../providers/strength/training.ts";
import { UserController } from "../../providers/user_controller.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import StatsDialog from "./stats_dialog.tsx";

let platform: TestPlatform;
let settings: SettingsProvider;
let toasts: string[];
// Registers new instances for each test, so that settings changed by one test don't carry over to
// the next. `SpiesController` isn't among them, because `openStatsDialog` has to store the reports
// before it creates the controller.
beforeEach(async () => {
  platform = await createTestPlatform();
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("ProfileCache", new ProfileCache());
  toasts = recordToasts(({ text }) => text);
});
// Unmounts the dialog first, so that no component is left on the screen when the mocks and the
// platform go away.
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
});

/**
 * Each report is stored as its own JSON string in a list, not as one JSON array.
 */
async function openStatsDialog(spies: object[] = [], profileSummary?: ProfileSummary) {
  await platform.settings.put(
    "kuvo_ovikSpies",
    spies.map((one) => JSON.stringify(one)),
  );
  // The dialog chooses its first tab at its first render, so the reports have to be loaded by
  // then. A report that arrived later would leave the "Estimated" tab open.
  await registerAndInitInstance("SpiesController", new SpiesController()).whenLoaded;
  render(<StatsDialog playerId={7} playerName="Otter" profileSummary={profileSummary} />);
}
const getTab = (name: RegExp) => screen.getByRole("tab", { name });
const getTabNames = () => screen.getAllByRole("tab").map(({ textContent }) => textContent);

test(`loads the estimate from the game if there is no spy report, and explains why the "Spied" tab can't be opened`, async () => {
  const profile = '{"player_id":7,"rank":"Idolized","faction":{"faction_name":"Fox &amp; Thistle"},"personalstats":{}}';
  // The error answers only the first call. Later calls get the profile from the default set on the
  // next line, so the first load fails and the tap on "Try again" succeeds.
  const getOtherProfile = vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockResolvedValueOnce(new ApiError());
  getOtherProfile.mockResolvedValue(OtherProfileAdapter.fromJson(readJsonObject(profile)));
  vi.spyOn(ApiCallsV1, "getOwnPersonalStats").mockResolvedValue(new ApiError());
  // Opens the dialog with a summary that has no training comparison, as for players who were only refreshed briefly.
  await openStatsDialog([], { factionName: "Fox", lastActionRelative: "now", estimate: "", trainingComparison: null });
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  expect(await screen.findByText("Faction: Fox & Thistle")).toBeTruthy();
  expect(screen.getByText("Counts for comparison are missing")).toBeTruthy();
  // The tab is marked with `aria-disabled` but is not a disabled button, so the click reaches its
  // handler. The handler shows the toast and leaves the selection as it was.
  fireEvent.click(getTab(/Spied/));
  expect([toasts, getTab(/Estimated/).getAttribute("aria-selected")]).toEqual([["No spy record available!"], "true"]);
});

test(`opens the "Spied" tab first if there is a spy report, and has no tab for a disabled service`, async () => {
  settings.ovikStatsEnabledStatus = 1;
  // A status of 0 is enough to remove the "FFScouter" tab, whatever the remote config says.
  settings.ffScouterEnabledStatus = 0;
  // `target_id` is a string, and the dialog converts its numeric `playerId` 7 to match it. The
  // speed of -1 has to appear as "unknown" and not as a number.
  await openStatsDialog([{ target_id: "7", strength: 5_000_000, speed: -1 }]);
  expect(screen.getByRole("dialog", { name: "Otter" })).toBeTruthy();
  expect(screen.getByText("5.0M")).toBeTruthy();
  expect(screen.getByText("Speed: unknown")).toBeTruthy();
  expect(getTabNames()).toEqual(["Spied", "Estimated", "Ovik"]);
});

test.each([
  ["Fox &amp; Thistle", "Faction: Fox & Thistle"],
  ["0", undefined],
])("shows a spy report with the faction %s as %s", async (target_faction_name, text) => {
  await openStatsDialog([{ target_id: "7", strength: 5, target_faction_name }]);
  // `queryByText` returns null if nothing matches, which the optional chaining turns into
  // undefined, the expected value for the faction "0".
  expect(screen.queryByText(/^Faction/)?.textContent).toBe(text);
});
