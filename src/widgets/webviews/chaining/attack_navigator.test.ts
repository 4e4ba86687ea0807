import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { clearRegistry } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { TargetModel } from "../../../models/chaining/target_model.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { attackUrl, gameUrl } from "../../../services/open_link.ts";
import { standIn } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { AttackNavigator } from "./attack_navigator.ts";

const hour = 3600;
const now = Date.UTC(2026, 4, 1) / 1000;
const players: Record<string, { color: string; description?: string; seen?: number; faction?: string }> = {};
const skips = { first: true, later: true };

let platform: TestPlatform;
let toasts: string[];
let updated: string[][];
let page: {
  currentUrl: string;
  destinationUrl: string;
  followed: string;
  opened: string[];
  load(url: string): void;
  setBackButton: () => void;
};
let navigator: AttackNavigator;

beforeEach(async () => {
  clearRegistry();
  platform = await testPlatform();
  clock.stopAt(now * 1000);
  updated = [];
  toasts = recordToasts(({ title, text }) => (title ? `${title.trim()}: ${text}` : text));
  standIn("UserController", { playerId: 1 });
  standIn("TargetsProvider", {
    findTarget: (playerId) => (playerId === 13 ? undefined : { playerId }),
    updateTargetsAfterAttacks: async (ids) => void updated.push([...ids]),
  });
  for (const id of Object.keys(players)) delete players[id];
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(async (id) => {
    const { color, description = "", seen = 0, faction = "None" } = players[id] ?? { color: "green" };
    if (color === "error") return new ApiError({ errorId: 5 });
    const json = {
      status: { color, description },
      last_action: { timestamp: seen },
      faction: { faction_name: faction },
    };
    return TargetModel.fromJson(readJsonObject(JSON.stringify(json)));
  });
  page = observable({
    currentUrl: "",
    followed: "",
    get destinationUrl() {
      return this.followed || this.currentUrl;
    },
    opened: [] as string[],
    load(url: string) {
      page.opened.push(/user2ID=(\d+)/.exec(url)?.[1] ?? url);
      page.currentUrl = url;
    },
    setBackButton: () => undefined,
  });
  navigator = new AttackNavigator(page, { ofBrowser: true, getSkipRules: () => skips });
  Object.assign(skips, { first: true, later: true });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

/** Targets 11, 12, 13 ... are called A, B, C ... */
function createSeries(count: number, more: Partial<ChainingPayload> = {}): ChainingPayload {
  const all = Array.from({ length: count }, (_, place) => place);
  return {
    attackIdList: all.map((place) => String(11 + place)),
    attackNameList: all.map((place) => String.fromCharCode(65 + place)),
    attackNotesList: all.map(() => null),
    attackNotesColorList: all.map(() => null),
    showNotes: true,
    showBlankNotes: false,
    showOnlineFactionWarning: true,
    ...more,
  };
}
const waitUntilIdle = () => vi.waitFor(() => expect(navigator.isBusy).toBe(false));
async function next() {
  navigator.openNextTarget();
  await waitUntilIdle();
}

test("skips targets in hospital, and shows notes for and refreshes only the attacked ones", async () => {
  players["11"] = { color: "red" };
  players["14"] = { color: "red" };
  players["13"] = { color: "green", seen: now - 3 * hour, faction: "Fox &amp; Thistle" };
  const series = createSeries(5, { attackNotesList: ["in bed", "weak", null, "in bed", "hits back"] });
  navigator.start(series);
  // Sorting the original list later must not affect the series.
  series.attackNameList.reverse();
  navigator.checkFirstTarget();
  await waitUntilIdle();
  const titles = [navigator.title];
  for (let move = 0; move < 2; move++) {
    await next();
    titles.push(navigator.title);
  }
  expect(page.opened).toEqual(["12", "13", "15"]);
  expect(titles).toEqual(["B", "C", "E"]);
  expect(toasts).toEqual([
    "Skipped A, either in jail, hospital or in a different country",
    "Note for B: weak",
    "C: Online 3 hours ago!\nBelongs to faction Fox & Thistle",
    "Skipped D, either in jail, hospital or in a different country",
    "Note for E: hits back",
  ]);
  navigator.refreshAttackedTargets();
  navigator.refreshAttackedTargets();
  // C isn't in the user's target list.
  expect(updated).toEqual([["12", "15"]]);
});

test("stays on a healing page that the user opened during the search for a target", async () => {
  players["11"] = { color: "red" };
  const medicine = { description: "Personal", url: gameUrl("item.php#medical-items") };
  navigator.start(createSeries(3));
  navigator.checkFirstTarget();
  page.load(attackUrl(11));
  navigator.openHealingPage(medicine);
  await waitUntilIdle();
  expect([page.currentUrl, navigator.targetIndex, toasts]).toEqual([medicine.url, 0, []]);
  await next();
  expect(navigator.title).toBe("B");
  navigator.openNextTarget();
  navigator.openHealingPage(medicine);
  await waitUntilIdle();
  expect([page.currentUrl, navigator.targetIndex]).toEqual([medicine.url, 1]);
  await next();
  expect(navigator.title).toBe("C");
});

test("stays on a page that the user opened by a link during the search for a target", async () => {
  navigator.start(createSeries(3));
  page.load(attackUrl(11));
  navigator.openNextTarget();
  page.followed = gameUrl("gym.php");
  await waitUntilIdle();
  expect([page.opened, navigator.targetIndex]).toEqual([["11"], 0]);
  page.followed = "";
  await next();
  expect(navigator.title).toBe("B");
});

test("returns from a healing page to the current target, and doesn't skip a target whose page hadn't loaded", async () => {
  const medicine = { description: "Personal", url: gameUrl("item.php#medical-items") };
  navigator.start(createSeries(4));
  await next();
  const { load } = page;
  const asked: string[] = [];
  page.load = (url) => void asked.push(url);
  navigator.openNextTarget();
  await vi.waitFor(() => expect(asked).toEqual([attackUrl(13)]));
  navigator.openHealingPage(medicine);
  await waitUntilIdle();
  expect([navigator.returnToAttack(), asked.at(-1)]).toEqual([true, attackUrl(12)]);
  expect(navigator.returnToAttack()).toBe(false);
  page.load = load;
  await next();
  expect(navigator.title).toBe("C");
});

test("opens and shows nothing after the browser was closed during the search, and continues later", async () => {
  players["12"] = { color: "red" };
  players["13"] = { color: "red" };
  navigator.start(createSeries(4, { skipUpdateAfterAttacks: true }));
  navigator.openNextTarget();
  navigator.onBrowserClosed();
  await waitUntilIdle();
  expect([page.opened, navigator.targetIndex, toasts, vi.mocked(ApiCallsV1.getTarget).mock.calls]).toEqual([
    [],
    0,
    [],
    [["12"]],
  ]);
  skips.later = false;
  players["12"] = { color: "green", seen: now };
  navigator.openNextTarget();
  navigator.onBrowserClosed();
  await waitUntilIdle();
  await new Promise((done) => setTimeout(done));
  expect([page.opened, toasts]).toEqual([["12"], []]);
});

test("doesn't refresh a target that isn't in the war's member list", async () => {
  standIn("WarController", {
    getMember: (memberId) => (memberId === 12 ? { memberId } : undefined),
    updateSomeMembersAfterAttack: async (ids) => void updated.push([...ids]),
  });
  navigator.start(createSeries(2, { warMembers: true }));
  navigator.refreshAttackedTargets();
  expect([updated, toasts]).toEqual([[], []]);
  await next();
  navigator.refreshAttackedTargets();
  expect(updated).toEqual([["12"]]);
});

test("refreshes targets that were attacked before a reload of the app", async () => {
  navigator.start(createSeries(5));
  await next();
  await next();
  const afterReload = new AttackNavigator(page, { ofBrowser: true, getSkipRules: () => skips });
  afterReload.start(structuredClone(navigator.remainingSeriesForReload!));
  expect(afterReload.title).toBe("C");
  afterReload.openNextTarget();
  await vi.waitFor(() => expect(afterReload.isBusy).toBe(false));
  afterReload.end();
  // C isn't in the user's target list.
  expect(updated).toEqual([["11", "12", "14"]]);
});

test.each([true, false])(
  "refreshes each target when the user goes on to the next in split screen (skipping: %s)",
  async (later) => {
    skips.later = later;
    standIn("WebViewProvider", { webViewSplitActive: true });
    const series = createSeries(4);
    series.attackIdList = ["11", "12", "14", "15"];
    navigator.start(series);
    for (let move = 0; move < 3; move++) await next();
    expect(updated).toEqual([["11"], ["12"], ["14"]]);
  },
);

test("stays on the page when no target can be attacked, and allows another try", async () => {
  players["12"] = { color: "red" };
  players["13"] = { color: "blue", description: "In Japan" };
  players["1"] = { color: "blue", description: "In Mexico" };
  navigator.start(createSeries(3));
  await next();
  expect([page.opened, navigator.targetIndex, toasts[0]]).toEqual([
    [],
    0,
    expect.stringMatching(/^No more targets.*\(B, C\)$/),
  ]);
  players["1"] = { color: "blue", description: "In Japan" };
  await next();
  expect(page.opened).toEqual(["13"]);
});

test("opens the next target unchecked after skipping three, without details of another one", async () => {
  for (const id of ["12", "13", "14"]) players[id] = { color: "red" };
  players["15"] = { color: "green", seen: now };
  navigator.start(createSeries(6));
  await next();
  expect([page.opened, toasts.length]).toEqual([["15"], 1]);
  players["16"] = { color: "error" };
  await next();
  expect([page.opened, navigator.isAtLast]).toEqual([["15", "16"], true]);
});

test("stops the search of the previous series when another starts, and refreshes its attacked targets", async () => {
  let answer: (reply: ApiError) => void = () => undefined;
  navigator.start(createSeries(3));
  vi.mocked(ApiCallsV1.getTarget).mockReturnValueOnce(new Promise((done) => (answer = done)));
  navigator.openNextTarget();
  navigator.openNextTarget();
  navigator.start({ ...createSeries(1), attackIdList: ["99"], attackNameList: ["Z"] });
  answer(new ApiError({ errorId: 5 }));
  await new Promise((done) => setTimeout(done));
  expect([page.opened, navigator.title, updated, navigator.isBusy]).toEqual([[], "Z", [["11"]], false]);
});

test("doesn't skip a target after a second tap during loading, and keeps other pages' own titles", async () => {
  skips.later = false;
  const { load } = page;
  runInAction(() => load(attackUrl(11)));
  page.load = () => undefined;
  navigator.start(createSeries(3));
  navigator.openNextTarget();
  navigator.openNextTarget();
  expect(navigator.targetIndex).toBe(1);
  // After a reload during loading, the series continues with A, whose page is still open.
  expect(navigator.remainingSeriesForReload?.attackNameList).toEqual(["A", "B", "C"]);
  runInAction(() => load(gameUrl("page.php?sid=attack&user2ID=12")));
  await waitUntilIdle();
  expect(navigator.title).toBe("B");
  runInAction(() => load(gameUrl("item.php#medical-items")));
  expect(navigator.title).toBeNull();
  expect(navigator.remainingSeries?.attackNameList).toEqual(["B", "C"]);
});
