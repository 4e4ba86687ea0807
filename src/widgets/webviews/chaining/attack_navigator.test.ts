import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { clearRegistry, registerAndInitInstance, the } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { OtherProfileAdapter } from "../../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import type { PlayerNote } from "../../../providers/notes/player_note.ts";
import { ProfileCache } from "../../../providers/strength/profile_cache.ts";
import { getAttackUrl, getGameUrl } from "../../../services/open_link.ts";
import { registerMock } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { setToastRenderer, toastPalette } from "../../../utils/toasts.ts";
import { AttackNavigator } from "./attack_navigator.ts";

const secondsPerHour = 3600;
const nowSeconds = Date.UTC(2026, 4, 1) / 1000;
const profilesById: Record<string, { color: string; description?: string; seen?: number; faction?: string }> = {};
const skipRules = { skipsAtStart: true, skipsLater: true };

let platform: TestPlatform;
let toastTexts: string[];
let refreshedIds: string[][];
let page: {
  currentUrl: string;
  openedPageCount: number;
  openedPages: string[];
  loadUrl(url: string): void;
  setBackButtonClosesBrowser: () => void;
};
let navigator: AttackNavigator;

beforeEach(async () => {
  clearRegistry();
  platform = await createTestPlatform();
  clock.stopAt(nowSeconds * 1000);
  refreshedIds = [];
  toastTexts = recordToasts(({ title, text }) => (title ? `${title.trim()}: ${text}` : text));
  registerMock("UserController", { playerId: 1 });
  registerMock("TargetsProvider", {
    findTarget: (playerId) => (playerId === 13 ? undefined : { playerId }),
    updateTargetsAfterAttacks: async (ids) => void refreshedIds.push([...ids]),
  });
  for (const id of Object.keys(profilesById)) delete profilesById[id];
  registerAndInitInstance("ProfileCache", new ProfileCache());
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockImplementation(async ({ id }) => {
    const { color, description = "", seen = 0, faction = "None" } = profilesById[id] ?? { color: "green" };
    if (color === "error") return new ApiError({ errorId: 5 });
    const json = {
      status: { color, description },
      last_action: { timestamp: seen },
      faction: { faction_name: faction },
      player_id: Number(id),
    };
    return OtherProfileAdapter.fromJson(readJsonObject(JSON.stringify(json)));
  });
  page = observable({
    currentUrl: "",
    openedPageCount: 0,
    openedPages: [] as string[],
    loadUrl(url: string) {
      page.openedPageCount++;
      page.openedPages.push(/user2ID=(\d+)/.exec(url)?.[1] ?? url);
      page.currentUrl = url;
    },
    setBackButtonClosesBrowser: () => undefined,
  });
  navigator = new AttackNavigator(page, {
    areSplitScreenToastsOverBrowser: true,
    getTargetSkipSettings: () => skipRules,
  });
  Object.assign(skipRules, { skipsAtStart: true, skipsLater: true });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

/** Creates a series of targets with the ids 11, 12, 13 and so on, and the names A, B, C and so on. */
function createSeries(count: number, more: Partial<ChainingPayload> = {}): ChainingPayload {
  const indexes = Array.from({ length: count }, (_, place) => place);
  return {
    attackIdList: indexes.map((place) => String(11 + place)),
    attackNameList: indexes.map((place) => String.fromCharCode(65 + place)),
    attackNotesList: indexes.map(() => null),
    attackNotesColorList: indexes.map(() => null),
    showNotes: true,
    showBlankNotes: false,
    showOnlineFactionWarning: true,
    ...more,
  };
}
const waitUntilIdle = () => vi.waitFor(() => expect(navigator.isLoadingTarget).toBe(false));
async function openNextTarget() {
  navigator.openNextTarget();
  await waitUntilIdle();
}

test("skips targets in hospital, and shows notes for and refreshes only the attacked ones", async () => {
  profilesById["11"] = { color: "red" };
  profilesById["14"] = { color: "red" };
  profilesById["13"] = { color: "green", seen: nowSeconds - 3 * secondsPerHour, faction: "Fox &amp; Thistle" };
  const series = createSeries(5, { attackNotesList: ["in bed", "weak", null, "in bed", "hits back"] });
  navigator.startSeriesWithoutOpeningPage(series);
  // Changes the original list, which must not affect the series.
  series.attackNameList.reverse();
  navigator.skipUnavailableTargetsAtSeriesStart();
  await waitUntilIdle();
  const shownTitles = [navigator.visibleTargetName];
  for (let move = 0; move < 2; move++) {
    await openNextTarget();
    shownTitles.push(navigator.visibleTargetName);
  }
  expect(page.openedPages).toEqual(["12", "13", "15"]);
  expect(shownTitles).toEqual(["B", "C", "E"]);
  expect(toastTexts).toEqual([
    "Skipped A, either in jail, hospital or in a different country",
    "Note for B: weak",
    "C: Online 3 hours ago!\nBelongs to faction Fox & Thistle",
    "Skipped D, either in jail, hospital or in a different country",
    "Note for E: hits back",
  ]);
  navigator.refreshAttackedTargets();
  navigator.refreshAttackedTargets();
  // C isn't in the user's target list.
  expect(refreshedIds).toEqual([["12", "15"]]);
});

test("shows the user's current note on each target, unless the series has its own text about them", async () => {
  const colors: (number | undefined)[] = [];
  setToastRenderer(({ title, text, color }) => {
    toastTexts.push(`${title?.trim()}: ${text}`);
    colors.push(color);
    return () => undefined;
  });
  skipRules.skipsLater = false;
  const notes = new Map([["12", { note: "Slow", color: "green" }]]);
  registerMock("PlayerNotesController", { getNoteForPlayer: (id) => notes.get(id) as PlayerNote | undefined });
  const texts = {
    attackNotesList: [null, null, "FF: 2.00", "At 18:30!"],
    attackNotesColorList: [null, null, null, "z"],
  };
  navigator.startSeriesWithoutOpeningPage(createSeries(4, { ...texts, showOnlineFactionWarning: false }));
  for (const id of ["12", "13", "14"]) notes.set(id, { note: "TRUCE", color: "red" });
  for (let move = 0; move < 3; move++) await openNextTarget();
  expect(toastTexts).toEqual(["Note for B: TRUCE", "Note for C: FF: 2.00 | TRUCE", "Note for D: At 18:30!"]);
  expect(colors).toEqual([0xffb71c1c, 0xffb71c1c, toastPalette.grey]);
});

test("stays on a healing page that the user opened during the search for a target", async () => {
  profilesById["11"] = { color: "red" };
  const healingPage = { description: "Personal", url: getGameUrl("item.php#medical-items") };
  navigator.startSeriesWithoutOpeningPage(createSeries(3));
  navigator.skipUnavailableTargetsAtSeriesStart();
  page.loadUrl(getAttackUrl(11));
  navigator.openHealingPage(healingPage);
  await waitUntilIdle();
  expect([page.currentUrl, navigator.targetIndex, toastTexts]).toEqual([healingPage.url, 0, []]);
  await openNextTarget();
  expect(navigator.visibleTargetName).toBe("B");
  navigator.openNextTarget();
  navigator.openHealingPage(healingPage);
  await waitUntilIdle();
  expect([page.currentUrl, navigator.targetIndex]).toEqual([healingPage.url, 1]);
  await openNextTarget();
  expect(navigator.visibleTargetName).toBe("C");
});

test("stays on another attack that the user opened during the search for a target", async () => {
  navigator.startSeriesWithoutOpeningPage(createSeries(3));
  page.loadUrl(getAttackUrl(11));
  navigator.openNextTarget();
  page.loadUrl(getAttackUrl(99));
  await waitUntilIdle();
  expect([page.openedPages, navigator.targetIndex, toastTexts]).toEqual([["11", "99"], 0, []]);
  await openNextTarget();
  expect(navigator.visibleTargetName).toBe("B");
});

test("returns from a healing page to the current target, and doesn't skip a target whose page hadn't loaded", async () => {
  const healingPage = { description: "Personal", url: getGameUrl("item.php#medical-items") };
  navigator.startSeriesWithoutOpeningPage(createSeries(4));
  await openNextTarget();
  const { loadUrl } = page;
  const requestedUrls: string[] = [];
  page.loadUrl = (url) => {
    page.openedPageCount++;
    requestedUrls.push(url);
  };
  navigator.openNextTarget();
  await vi.waitFor(() => expect(requestedUrls).toEqual([getAttackUrl(13)]));
  navigator.openHealingPage(healingPage);
  await waitUntilIdle();
  expect([navigator.returnToAttackIfHealing(), requestedUrls.at(-1)]).toEqual([true, getAttackUrl(12)]);
  expect(navigator.returnToAttackIfHealing()).toBe(false);
  page.loadUrl = loadUrl;
  await openNextTarget();
  expect(navigator.visibleTargetName).toBe("C");
});

test("opens and shows nothing after the browser was closed during the search, and continues later", async () => {
  profilesById["12"] = { color: "red" };
  profilesById["13"] = { color: "red" };
  navigator.startSeriesWithoutOpeningPage(createSeries(4, { skipUpdateAfterAttacks: true }));
  navigator.openNextTarget();
  navigator.stopSearchAndRefreshTargets();
  await waitUntilIdle();
  expect([
    page.openedPages,
    navigator.targetIndex,
    toastTexts,
    vi.mocked(ApiCallsV2.getOtherUserProfile_v2).mock.calls.map(([{ id }]) => id),
  ]).toEqual([[], 0, [], ["12"]]);
  skipRules.skipsLater = false;
  profilesById["12"] = { color: "green", seen: nowSeconds };
  navigator.openNextTarget();
  navigator.stopSearchAndRefreshTargets();
  await waitUntilIdle();
  await new Promise((done) => setTimeout(done));
  expect([page.openedPages, toastTexts]).toEqual([["12"], []]);
});

test("doesn't refresh a target that isn't in the war's member list", async () => {
  registerMock("WarController", {
    getMember: (memberId) => (memberId === 12 ? { memberId } : undefined),
    updateSomeMembersAfterAttack: async (ids) => void refreshedIds.push([...ids]),
  });
  navigator.startSeriesWithoutOpeningPage(createSeries(2, { warMembers: true }));
  navigator.refreshAttackedTargets();
  expect([refreshedIds, toastTexts]).toEqual([[], []]);
  await openNextTarget();
  navigator.refreshAttackedTargets();
  expect(refreshedIds).toEqual([["12"]]);
});

test("refreshes targets that were attacked before a reload of the app", async () => {
  navigator.startSeriesWithoutOpeningPage(createSeries(5));
  await openNextTarget();
  await openNextTarget();
  const reloadedNavigator = new AttackNavigator(page, {
    areSplitScreenToastsOverBrowser: true,
    getTargetSkipSettings: () => skipRules,
  });
  reloadedNavigator.startSeriesWithoutOpeningPage(structuredClone(navigator.seriesToContinueAfterReload!));
  expect(reloadedNavigator.visibleTargetName).toBe("C");
  reloadedNavigator.openNextTarget();
  await vi.waitFor(() => expect(reloadedNavigator.isLoadingTarget).toBe(false));
  reloadedNavigator.endSeriesAndRefreshTargets();
  // C isn't in the user's target list.
  expect(refreshedIds).toEqual([["11", "12", "14"]]);
});

test.each([true, false])(
  "refreshes each target when the user goes on to the next in split screen (skipping: %s)",
  async (later) => {
    skipRules.skipsLater = later;
    registerMock("WebViewProvider", { webViewSplitActive: true });
    const series = createSeries(4);
    series.attackIdList = ["11", "12", "14", "15"];
    navigator.startSeriesWithoutOpeningPage(series);
    for (let move = 0; move < 3; move++) await openNextTarget();
    expect(refreshedIds).toEqual([["11"], ["12"], ["14"]]);
  },
);

test("stays on the page when no target can be attacked, and allows another try", async () => {
  profilesById["12"] = { color: "red" };
  profilesById["13"] = { color: "blue", description: "In Japan" };
  profilesById["1"] = { color: "blue", description: "In Mexico" };
  navigator.startSeriesWithoutOpeningPage(createSeries(3));
  await openNextTarget();
  expect([page.openedPages, navigator.targetIndex, toastTexts[0]]).toEqual([
    [],
    0,
    expect.stringMatching(/^No more targets.*\(B, C\)$/),
  ]);
  profilesById["1"] = { color: "blue", description: "In Japan" };
  await openNextTarget();
  expect(page.openedPages).toEqual(["13"]);
});

test("opens the next target unchecked after skipping three, without details of another one", async () => {
  for (const id of ["12", "13", "14"]) profilesById[id] = { color: "red" };
  profilesById["15"] = { color: "green", seen: nowSeconds };
  navigator.startSeriesWithoutOpeningPage(createSeries(6));
  await openNextTarget();
  expect([page.openedPages, toastTexts.length]).toEqual([["15"], 1]);
  profilesById["16"] = { color: "error" };
  await openNextTarget();
  expect([page.openedPages, navigator.isAtLastTarget]).toEqual([["15", "16"], true]);
});

test("requests the next target's profile once, also for the card on their attack page", async () => {
  navigator.startSeriesWithoutOpeningPage(createSeries(2));
  await openNextTarget();
  await the("ProfileCache").getProfile(12);
  expect(ApiCallsV2.getOtherUserProfile_v2).toHaveBeenCalledOnce();
});

test("stops the search of the previous series when another starts, and refreshes its attacked targets", async () => {
  let resolveProfile: (reply: ApiError) => void = () => undefined;
  navigator.startSeriesWithoutOpeningPage(createSeries(3));
  vi.mocked(ApiCallsV2.getOtherUserProfile_v2).mockReturnValueOnce(new Promise((done) => (resolveProfile = done)));
  navigator.openNextTarget();
  navigator.openNextTarget();
  navigator.startSeriesWithoutOpeningPage({ ...createSeries(1), attackIdList: ["99"], attackNameList: ["Z"] });
  resolveProfile(new ApiError({ errorId: 5 }));
  await new Promise((done) => setTimeout(done));
  expect([page.openedPages, navigator.visibleTargetName, refreshedIds, navigator.isLoadingTarget]).toEqual([
    [],
    "Z",
    [["11"]],
    false,
  ]);
});

test("doesn't skip a target after a second tap during loading, and keeps other pages' own titles", async () => {
  skipRules.skipsLater = false;
  const { loadUrl } = page;
  runInAction(() => loadUrl(getAttackUrl(11)));
  page.loadUrl = () => undefined;
  navigator.startSeriesWithoutOpeningPage(createSeries(3));
  navigator.openNextTarget();
  navigator.openNextTarget();
  expect(navigator.targetIndex).toBe(1);
  // Checks that the series would continue with A after a reload now, as A's page is still open.
  expect(navigator.seriesToContinueAfterReload?.attackNameList).toEqual(["A", "B", "C"]);
  runInAction(() => loadUrl(getGameUrl("page.php?sid=attack&user2ID=12")));
  await waitUntilIdle();
  expect(navigator.visibleTargetName).toBe("B");
  runInAction(() => loadUrl(getGameUrl("item.php#medical-items")));
  expect(navigator.visibleTargetName).toBeNull();
  expect(navigator.seriesFromCurrentTarget?.attackNameList).toEqual(["B", "C"]);
});
