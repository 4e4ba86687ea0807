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
import { hearToasts } from "../../../utils/testing.ts";
import { AttackWalk } from "./attack_walk.ts";

const hour = 3600;
const now = Date.UTC(2026, 4, 1) / 1000;
const people: Record<string, { color: string; description?: string; seen?: number; faction?: string }> = {};
const skips = { first: true, later: true };

let platform: TestPlatform;
let toasts: string[];
let updated: string[][];
let page: {
  currentUrl: string;
  destination: string;
  followed: string;
  opened: string[];
  load(url: string): void;
  setBackButton: () => void;
};
let walk: AttackWalk;

beforeEach(async () => {
  clearRegistry();
  platform = await testPlatform();
  clock.stopAt(now * 1000);
  updated = [];
  toasts = hearToasts(({ title, text }) => (title ? `${title.trim()}: ${text}` : text));
  standIn("UserController", { playerId: 1 });
  standIn("TargetsProvider", {
    targetOf: (playerId) => (playerId === 13 ? undefined : { playerId }),
    updateTargetsAfterAttacks: async (ids) => void updated.push([...ids]),
  });
  for (const id of Object.keys(people)) delete people[id];
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(async (id) => {
    const { color, description = "", seen = 0, faction = "None" } = people[id] ?? { color: "green" };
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
    get destination() {
      return this.followed || this.currentUrl;
    },
    opened: [] as string[],
    load(url: string) {
      page.opened.push(/user2ID=(\d+)/.exec(url)?.[1] ?? url);
      page.currentUrl = url;
    },
    setBackButton: () => undefined,
  });
  walk = new AttackWalk(page, { ofBrowser: true, skips: () => skips });
  Object.assign(skips, { first: true, later: true });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

/** Targets 11, 12, 13 ... are called A, B, C ... */
function seriesOf(count: number, more: Partial<ChainingPayload> = {}): ChainingPayload {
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
const settled = () => vi.waitFor(() => expect(walk.isBusy).toBe(false));
async function next() {
  walk.next();
  await settled();
}

test("of five targets the two in hospital are passed by; names, notes and report are those of the other three", async () => {
  people["11"] = { color: "red" };
  people["14"] = { color: "red" };
  people["13"] = { color: "green", seen: now - 3 * hour, faction: "Fox &amp; Thistle" };
  const series = seriesOf(5, { attackNotesList: ["in bed", "weak", null, "in bed", "hits back"] });
  walk.start(series);
  // The player goes on sorting the list that it was made from.
  series.attackNameList.reverse();
  walk.begin();
  await settled();
  const titles = [walk.title];
  for (let move = 0; move < 2; move++) {
    await next();
    titles.push(walk.title);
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
  walk.report();
  walk.report();
  // C isn't in the player's list.
  expect(updated).toEqual([["12", "15"]]);
});

test("whoever goes for medicine while a target is looked up stays there, and goes on by themselves", async () => {
  people["11"] = { color: "red" };
  const medicine = { description: "Personal", url: gameUrl("item.php#medical-items") };
  walk.start(seriesOf(3));
  walk.begin();
  page.load(attackUrl(11));
  walk.openHealingPage(medicine);
  await settled();
  expect([page.currentUrl, walk.place, toasts]).toEqual([medicine.url, 0, []]);
  await next();
  expect(walk.title).toBe("B");
  walk.next();
  walk.openHealingPage(medicine);
  await settled();
  expect([page.currentUrl, walk.place]).toEqual([medicine.url, 1]);
  await next();
  expect(walk.title).toBe("C");
});

test("whoever follows a link of the page while the next target is looked up stays there", async () => {
  walk.start(seriesOf(3));
  page.load(attackUrl(11));
  walk.next();
  page.followed = gameUrl("gym.php");
  await settled();
  expect([page.opened, walk.place]).toEqual([["11"], 0]);
  page.followed = "";
  await next();
  expect(walk.title).toBe("B");
});

test("back from the medicine leads to the target at hand; whose page hadn't come before is still the next", async () => {
  const medicine = { description: "Personal", url: gameUrl("item.php#medical-items") };
  walk.start(seriesOf(4));
  await next();
  const { load } = page;
  const asked: string[] = [];
  page.load = (url) => void asked.push(url);
  walk.next();
  await vi.waitFor(() => expect(asked).toEqual([attackUrl(13)]));
  walk.openHealingPage(medicine);
  await settled();
  expect([walk.returnToAttack(), asked.at(-1)]).toEqual([true, attackUrl(12)]);
  expect(walk.returnToAttack()).toBe(false);
  page.load = load;
  await next();
  expect(walk.title).toBe("C");
});

test('whoever closes the browser right after "next" hears nothing more, and goes on from there later', async () => {
  people["12"] = { color: "red" };
  people["13"] = { color: "red" };
  walk.start(seriesOf(4, { skipUpdateAfterAttacks: true }));
  walk.next();
  walk.closeBrowser();
  await settled();
  expect([page.opened, walk.place, toasts, vi.mocked(ApiCallsV1.getTarget).mock.calls]).toEqual([[], 0, [], [["12"]]]);
  skips.later = false;
  people["12"] = { color: "green", seen: now };
  walk.next();
  walk.closeBrowser();
  await settled();
  await new Promise((done) => setTimeout(done));
  expect([page.opened, toasts]).toEqual([["12"], []]);
});

test("who was hit back and isn't in the war roster isn't said to be updated", async () => {
  standIn("WarController", {
    memberOf: (memberId) => (memberId === 12 ? { memberId } : undefined),
    updateSomeMembersAfterAttack: async (ids) => void updated.push([...ids]),
  });
  walk.start(seriesOf(2, { warMembers: true }));
  walk.report();
  expect([updated, toasts]).toEqual([[], []]);
  await next();
  walk.report();
  expect(updated).toEqual([["12"]]);
});

test("when the app loads anew within a series, whoever was attacked before is still read anew", async () => {
  walk.start(seriesOf(5));
  await next();
  await next();
  const afterReload = new AttackWalk(page, { ofBrowser: true, skips: () => skips });
  afterReload.start(structuredClone(walk.restOverReload!));
  expect(afterReload.title).toBe("C");
  afterReload.next();
  await vi.waitFor(() => expect(afterReload.isBusy).toBe(false));
  afterReload.end();
  // C isn't in the player's list.
  expect(updated).toEqual([["11", "12", "14"]]);
});

test.each([true, false])(
  "beside the app each target is read anew once the player goes on (skipping: %s)",
  async (later) => {
    skips.later = later;
    standIn("WebViewProvider", { webViewSplitActive: true });
    const series = seriesOf(4);
    series.attackIdList = ["11", "12", "14", "15"];
    walk.start(series);
    for (let move = 0; move < 3; move++) await next();
    expect(updated).toEqual([["11"], ["12"], ["14"]]);
  },
);

test("when nobody is left the page stays, and the player can try again", async () => {
  people["12"] = { color: "red" };
  people["13"] = { color: "blue", description: "In Japan" };
  people["1"] = { color: "blue", description: "In Mexico" };
  walk.start(seriesOf(3));
  await next();
  expect([page.opened, walk.place, toasts[0]]).toEqual([[], 0, expect.stringMatching(/^No more targets.*\(B, C\)$/)]);
  people["1"] = { color: "blue", description: "In Japan" };
  await next();
  expect(page.opened).toEqual(["13"]);
});

test("after three who can't be attacked the next one is opened as is, without what was known of another", async () => {
  for (const id of ["12", "13", "14"]) people[id] = { color: "red" };
  people["15"] = { color: "green", seen: now };
  walk.start(seriesOf(6));
  await next();
  expect([page.opened, toasts.length]).toEqual([["15"], 1]);
  people["16"] = { color: "error" };
  await next();
  expect([page.opened, walk.isAtLast]).toEqual([["15", "16"], true]);
});

test("a new series ends the search of the one before, whose attacks are still reported", async () => {
  let answer: (reply: ApiError) => void = () => undefined;
  walk.start(seriesOf(3));
  vi.mocked(ApiCallsV1.getTarget).mockReturnValueOnce(new Promise((done) => (answer = done)));
  walk.next();
  walk.next();
  walk.start({ ...seriesOf(1), attackIdList: ["99"], attackNameList: ["Z"] });
  answer(new ApiError({ errorId: 5 }));
  await new Promise((done) => setTimeout(done));
  expect([page.opened, walk.title, updated, walk.isBusy]).toEqual([[], "Z", [["11"]], false]);
});

test("a second tap while the page is on its way passes nobody by; what lies between attacks keeps its own title", async () => {
  skips.later = false;
  const { load } = page;
  runInAction(() => load(attackUrl(11)));
  page.load = () => undefined;
  walk.start(seriesOf(3));
  walk.next();
  walk.next();
  expect(walk.place).toBe(1);
  // Nor does an app that loads anew now, and comes back to the page of A.
  expect(walk.restOverReload?.attackNameList).toEqual(["A", "B", "C"]);
  runInAction(() => load(gameUrl("page.php?sid=attack&user2ID=12")));
  await settled();
  expect(walk.title).toBe("B");
  runInAction(() => load(gameUrl("item.php#medical-items")));
  expect(walk.title).toBeNull();
  expect(walk.rest?.attackNameList).toEqual(["B", "C"]);
});
