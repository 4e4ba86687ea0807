/*
 * Tests the state of the search page with real settings, user and saved preferences, while HTTP
 * responses, player profiles and the browser are faked. The setup before each test signs in player
 * 7 and prepares five targets as the search response. Tests replace `response` to change what the
 * next search gets, and open a second page to see what was really saved.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { registerMock } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { FFScouterPageState } from "./ffscouter_page_state.ts";

let platform: TestPlatform;
let userController: UserController;
let requestParams: URLSearchParams;
let response: { status?: number; body: unknown };
let toasts: string[];
/**
 * These two mocks live as long as the file, so the setup resets them before each test. Otherwise
 * calls and return values would leak from one test into the next.
 */
const openBrowserPreference = vi.fn();
const getTarget = vi.spyOn(ApiCallsV1, "getTarget");

/**
 * Changes the id and the key together and keeps the other user details, so the same controller now
 * reports a different player.
 */
const signInAs = (playerId: number) =>
  userController.setUserDetails({ ...userController.basic!, playerId, userApiKey: `SecretKey${playerId}` } as never);

beforeEach(async () => {
  platform = await createTestPlatform();
  response = {
    body: { targets: [1, 2, 3, 4, 5].map((id) => ({ player_id: id, name: `Otter ${id}`, fair_fight: 2 })) },
  };
  // Reads `response` when the request arrives, not when the handler is created, so a test can swap
  // it between two searches. The query of the latest request stays in `requestParams`.
  const handleRequest = async ({ url }: { url: string }) => {
    requestParams = new URL(url).searchParams;
    const { status = 200, body } = response;
    return {
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(body)),
    };
  };
  Object.defineProperty(platform, "http", { value: { request: handleRequest } });
  toasts = recordToasts(({ text }) => text);
  const settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  userController = registerAndInitInstance("UserController", new UserController());
  signInAs(7);
  settings.ffScouterEnabledStatus = 1;
  // Player 4 has a personal note, so the attack series test can show that the series carries
  // FFScouter's estimates and not this note or its color.
  const notesByPlayerId = new Map([["4", { note: "Hits back", color: "red" }]]);
  registerMock("PlayerNotesController", { getNoteForPlayer: (id: string) => notesByPlayerId.get(id) });
  registerMock("WebViewProvider", { openBrowserPreference });
  openBrowserPreference.mockReset();
  getTarget.mockReset();
});
afterEach(async () => {
  await platform.end();
});

/**
 * Each call builds a new state from the saved preferences, so a second call acts like a reload of
 * the page.
 */
async function openPage() {
  const page = new FFScouterPageState();
  await page.whenLoaded;
  return page;
}
const getTargetIds = ({ targets }: FFScouterPageState) => targets.map(({ playerId }) => playerId);

// Each row holds a field, texts it must reject, a text it must accept and the resulting number.
// The comma in "7,5" counts as a decimal separator.
test.each([
  ["minLevel", ["0", "101", "", "5.5"], "100", 100],
  ["maxFf", ["0.5", "much"], "7,5", 7.5],
  ["limit", ["51", "-1"], "50", 50],
] as const)(
  "keeps the typed text of %s, but applies and stores only valid values",
  async (field, invalidTexts, validText, value) => {
    const page = await openPage();
    // The field was never focused here, so there is no filter from before the edit to return to,
    // and invalid text leaves the current filter as it is.
    const previousValue = page.filters[field];
    for (const text of invalidTexts) {
      page.setFieldTextAndSearchFilter(field, text);
      expect([page.fieldTexts[field], page.isFieldValid(field), page.filters[field]]).toEqual([
        text,
        false,
        previousValue,
      ]);
    }
    page.setFieldTextAndSearchFilter(field, validText);
    expect((await openPage()).filters[field]).toBe(value);
  },
);

test("keeps the filter from before the edit while a field's text is invalid", async () => {
  const page = await openPage();
  page.onFieldFocus();
  // "1" and "15" are valid and become the filter for a moment. "150" exceeds the maximum of 100,
  // so the filter returns to the 100 it had on focus, not to the 15 typed on the way.
  for (const text of ["1", "15", "150"]) page.setFieldTextAndSearchFilter("maxLevel", text);
  expect([page.fieldTexts.maxLevel, page.filters.maxLevel]).toEqual(["150", 100]);
});

test("sends a preset without the custom filters, and keeps the custom filters", async () => {
  const page = await openPage();
  page.setFieldTextAndSearchFilter("minLevel", "20");
  await page.searchTargets();
  expect([...requestParams.keys()].join()).toBe("key,minlevel,maxlevel,inactiveonly,minff,maxff,factionless,limit");
  expect(requestParams.toString()).toContain(
    "minlevel=20&maxlevel=100&inactiveonly=1&minff=1.00&maxff=3.00&factionless=0",
  );
  page.updateFilters({ preset: "respect" });
  await page.searchTargets();
  // Skips the first parameter, which is the API key.
  expect([...requestParams].slice(1)).toEqual([
    ["preset", "respect"],
    ["limit", "25"],
  ]);
  expect((await openPage()).filters).toMatchObject({ preset: "respect", minLevel: 20 });
});

test("keeps found targets after a reload and a failed search, but not for another player", async () => {
  const page = await openPage();
  await page.searchTargets();
  expect([getTargetIds(page), page.areFiltersExpanded]).toEqual([[1, 2, 3, 4, 5], false]);
  response = { status: 401, body: { code: 6, error: "Unknown key" } };
  await page.searchTargets();
  expect([getTargetIds(page), page.searchErrorMessageAndCode]).toEqual([
    [1, 2, 3, 4, 5],
    { message: "Unknown key", code: 6 },
  ]);
  expect(getTargetIds(await openPage())).toEqual([1, 2, 3, 4, 5]);

  // The saved targets belong to player 7, so a page opened for player 8 must start empty.
  signInAs(8);
  expect(getTargetIds(await openPage())).toEqual([]);
});

test("keeps the filters open when the response arrives while the player is typing", async () => {
  const page = await openPage();
  const searchPromise = page.searchTargets();
  // An empty limit is invalid and changes no filter, but it replaces the `fieldTexts` object. The
  // search compares that object with the one it started with, so this edit alone keeps the filters
  // open.
  page.setFieldTextAndSearchFilter("limit", "");
  await searchPromise;
  expect([getTargetIds(page).length, page.areFiltersExpanded]).toEqual([5, true]);
});

test("shows a message and clears the old targets when a search finds nobody", async () => {
  const page = await openPage();
  await page.searchTargets();
  response = { body: { targets: [] } };
  await page.searchTargets();
  expect(page.searchErrorMessageAndCode?.message).toMatch(/^No targets found/);
  // An empty result is saved too. Otherwise a reload would bring back the five targets of the
  // first search.
  expect(getTargetIds(await openPage())).toEqual([]);
});

test("updates each target on refresh and leaves those unchanged that can't be fetched", async () => {
  const page = await openPage();
  await page.searchTargets();
  // Player 2 gets an error and the other four get a profile, which leads to the counts in the
  // toast below.
  getTarget.mockImplementation(async (id) =>
    id === "2"
      ? new ApiError()
      : ({
          ...TargetModel.createEmptyRecord(),
          status: { state: "Hospital", until: 99 },
          faction: { factionId: 5 },
        } as never),
  );
  await page.refreshAllTargetStatuses();
  expect(toasts).toEqual(["Updated 4 targets (1 failed)"]);
  const reopenedPage = await openPage();
  // The name and fair-fight value come from the search and survive the refresh, while the status
  // and faction come from the profile.
  expect(reopenedPage.targets[0]).toMatchObject({
    name: "Otter 1",
    fairFight: 2,
    statusState: "Hospital",
    factionId: 5,
  });
  expect(reopenedPage.targets[1]).toMatchObject({ statusState: null, statusLastUpdated: null });
  await reopenedPage.refreshOneTargetStatus(reopenedPage.targets[1]!);
  expect(toasts[1]).toBe("Could not fetch status for Otter 2");
});

// The first case fails the check for the same player, the second the check for a disposed page.
// Without the latter, the old page would write its five targets over the empty list that the new
// page has saved.
test.each([
  ["another player has come", () => signInAs(8)],
  [
    "the page has gone and a new one found nobody",
    async (page: FFScouterPageState) => {
      page.dispose();
      response = { body: { targets: [] } };
      await (await openPage()).searchTargets();
    },
  ],
])("stores nothing when a refresh ends after %s", async (_, interrupt) => {
  const page = await openPage();
  await page.searchTargets();
  // Holds back the profiles, so the interruption is sure to happen while the requests are still
  // running.
  const pendingProfile = Promise.withResolvers<TargetModel>();
  getTarget.mockReturnValue(pendingProfile.promise);
  const refreshPromise = page.refreshAllTargetStatuses();
  await interrupt(page);
  pendingProfile.resolve(TargetModel.createEmptyRecord());
  await refreshPromise;
  expect(getTargetIds(await openPage())).toEqual([]);
});

test("starts an attack series at the tapped target, with an estimate of each player", async () => {
  const page = await openPage();
  await page.searchTargets();
  // The tapped target is at index 2, so the series has players 3, 4 and 5 and leaves out the two
  // above. The response gave a fair-fight value of 2 and no battle score, so each note is just
  // "FF: 2.00".
  await page.startAttackSeriesAt(page.targets[2]!, "chainLong");
  expect(openBrowserPreference).toHaveBeenCalledWith("chainLong", expect.stringMatching(/user2ID=3$/), {
    chainingPayload: expect.objectContaining({
      attackIdList: ["3", "4", "5"],
      attackNotesList: ["FF: 2.00", "FF: 2.00", "FF: 2.00"],
      attackNotesColorList: [null, null, null],
      skipUpdateAfterAttacks: true,
      showNotes: true,
    }),
  });
});
