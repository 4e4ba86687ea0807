import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { OtherProfileAdapter } from "../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { SpiesController } from "../../providers/spies/spies_controller.ts";
import { ProfileReadings } from "../../providers/strength/profile_readings.ts";
import type { PublicFigures } from "../../providers/strength/training.ts";
import { UserController } from "../../providers/user_controller.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { hearToasts } from "../../utils/testing.ts";
import StatsDialog from "./stats_dialog.tsx";

let platform: TestPlatform;
let settings: SettingsProvider;
let toasts: string[];
beforeEach(async () => {
  platform = await testPlatform();
  settings = register("SettingsProvider", new SettingsProvider());
  register("UserController", new UserController());
  register("ProfileReadings", new ProfileReadings());
  toasts = hearToasts(({ text }) => text);
});
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
});

async function open(spies: object[] = [], figures?: PublicFigures) {
  await platform.settings.put(
    "kuvo_ovikSpies",
    spies.map((one) => JSON.stringify(one)),
  );
  await register("SpiesController", new SpiesController()).loaded;
  render(<StatsDialog playerId={7} playerName="Otter" figures={figures} />);
}
const tab = (name: RegExp) => screen.getByRole("tab", { name });
const tabs = () => screen.getAllByRole("tab").map(({ textContent }) => textContent);

test("without a spy the game is asked, again if need be, and the spied tab says why it stays shut", async () => {
  const profile = '{"player_id":7,"rank":"Idolized","faction":{"faction_name":"Fox &amp; Thistle"},"personalstats":{}}';
  const ask = vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockResolvedValueOnce(new ApiError());
  ask.mockResolvedValue(OtherProfileAdapter.fromJson(readJsonObject(profile)));
  vi.spyOn(ApiCallsV1, "getOwnPersonalStats").mockResolvedValue(new ApiError());
  // So much is known of somebody whom only a quick update has read.
  await open([], { factionName: "Fox", lastAction: "now", estimate: "", training: null });
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  expect(await screen.findByText("Faction: Fox & Thistle")).toBeTruthy();
  expect(screen.getByText("Your own counts for comparison are missing")).toBeTruthy();
  fireEvent.click(tab(/Spied/));
  expect([toasts, tab(/Estimated/).getAttribute("aria-selected")]).toEqual([["No spy record available!"], "true"]);
});

test("a spy is shown first, and a service that is switched off has no tab", async () => {
  settings.ovikStatsEnabledStatus = 1;
  settings.ffScouterEnabledStatus = 0;
  await open([{ target_id: "7", strength: 5_000_000, speed: -1 }]);
  expect(screen.getByRole("dialog", { name: "Otter" })).toBeTruthy();
  expect(screen.getByText("5.0M")).toBeTruthy();
  expect(screen.getByText("Speed: unknown")).toBeTruthy();
  expect(tabs()).toEqual(["Spied", "Estimated", "Ovik"]);
});

test.each([
  ["Fox &amp; Thistle", "Faction: Fox & Thistle"],
  ["0", undefined],
])("a spy of faction %s reads %s", async (target_faction_name, text) => {
  await open([{ target_id: "7", strength: 5, target_faction_name }]);
  expect(screen.queryByText(/^Faction/)?.textContent).toBe(text);
});
