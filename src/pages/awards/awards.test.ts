import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { awardFromJson } from "../../models/awards/award.ts";
import { sortAwards } from "../../models/awards/awards_sort.ts";
import { prefs } from "../../services/prefs.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { onLog } from "../../utils/log.ts";
import { AwardsState } from "./awards_state.ts";

let app: TestApp;
let logged: string[];
let stopLog: () => void;
beforeEach(async () => {
  logged = [];
  stopLog = onLog(({ text }) => logged.push(text));
  app = await testApp({ plays: true });
  Object.assign(the("UserController"), { apiKey: app.game.key, playerId: 1 });
});
afterEach(async () => {
  await app.end();
  stopLog();
});

const awardOf = (json: object) =>
  awardFromJson("12", "Crimes", readJsonObject(JSON.stringify({ awardType: "Honor", achieve: 0.5, ...json })));

test("the key leaves for the site only once the player has agreed", async () => {
  const list = vi.spyOn(app.awards, "list");
  const state = new AwardsState();
  await state.open();
  expect([state.isAllowed, list.mock.calls.length]).toEqual([false, 0]);
  await state.allow();
  expect(state.isLoaded).toBe(true);
  const again = new AwardsState();
  await again.open();
  expect([again.shown.length > 500, again.graph.length > 500, again.countOf("crimes").total]).toEqual([true, true, 40]);
  again.showAll(false);
  expect([again.shown, again.isFiltering]).toEqual([[], true]);
});

test("a player who left and came back while the app still looked up their choice is asked once", async () => {
  const state = new AwardsState();
  const late = Promise.withResolvers<boolean>();
  vi.spyOn(prefs, "getAwardsAllowed").mockResolvedValueOnce(false).mockReturnValueOnce(late.promise);
  onTestFinished(() => void vi.restoreAllMocks());
  const [first, second] = [state.open(), state.open()];
  await first;
  await state.allow();
  late.resolve(false);
  await second;
  expect(state.isAllowed).toBe(true);
});

test("an order that isn't known leaves the awards as the site has them", async () => {
  const idsIn = async (sort: string) => {
    await prefs.setAwardsSort(sort);
    const state = new AwardsState();
    await state.open();
    await state.allow();
    return state.shown.map(({ id }) => id);
  };
  const [byName, bySite, standard] = [await idsIn("nameAsc"), await idsIn("bySize"), await idsIn("")];
  expect(standard).toEqual(byName);
  expect(bySite).not.toEqual(byName);
  expect(bySite.slice(0, 3)).toEqual(["100", "101", "102"]);
});

test("where the site isn't configured the section says so at once, without asking for the key", async () => {
  await app.end();
  app = await testApp({ config: (config) => ({ ...config, page: { ...config.page, services: {} } }) });
  const state = new AwardsState();
  await state.open();
  expect(state.fault).toBe("off");
});

test("a pin is the site's, and one player's session serves no other", async () => {
  const state = new AwardsState();
  await state.allow();
  const awards = the("AwardsProvider");
  const open = state.shown.filter(({ achieve }) => achieve < 1).slice(0, 4);
  for (const award of open.slice(0, 3)) expect(await awards.addPinned(award)).toBe(true);
  expect(await awards.addPinned(open[3]!)).toBe(false);
  awards.setPinned([]);
  await state.load();
  expect(awards.pinnedList.map(({ id }) => id).sort()).toEqual(
    open
      .slice(0, 3)
      .map(({ id }) => id)
      .sort(),
  );
  expect(await awards.removePinned(open[0]!)).toBe(true);

  Object.assign(the("UserController"), { apiKey: "KuvoLocalPlayer2", playerId: 2 });
  await state.load();
  expect(awards.pinnedList).toEqual([]);
  the("UserController").apiKey = "NobodysKey123456";
  await state.load();
  expect(state.fault).toBe("user");
  expect(logged.join("\n")).not.toMatch(/guard-|visit-|Basic /);
});

test("what is pinned while the awards are still on their way stays pinned", async () => {
  const state = new AwardsState();
  await state.allow();
  const awards = the("AwardsProvider");
  const award = state.shown.find(({ achieve }) => achieve < 1)!;
  const older = await app.awards.list(app.game.key);
  vi.spyOn(app.awards, "list").mockImplementationOnce(async () => {
    await awards.addPinned(award);
    return older;
  });
  await state.load();
  expect(awards.isPinned(award)).toBe(true);
});

const disturb = (fault: object) =>
  fetch(`http://127.0.0.1:${app.game.port}/control/fault`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(fault),
  });

test("a list that is asked for while the site is still pinning knows of the pin", async () => {
  const { key } = app.game;
  await disturb({ on: "/awards/pin/", seconds: 0.3 });
  const pinned = app.awards.togglePin(key, "12");
  expect(await app.awards.list(key)).toContain('"pinnedAwards":["12"]');
  await pinned;
});

test("a session that the site has ended is begun anew, once", async () => {
  const { key } = app.game;
  await app.awards.list(key);
  const end = (times: number) => disturb({ on: "/awards/", answer: "nonsense", times });
  expect((await end(1)).ok).toBe(true);
  expect(await app.awards.list(key)).toContain("pinnedAwards");
  await end(9);
  await expect(app.awards.list(key)).rejects.toThrow("can't be read");
});

test.each([
  [{}, { daysLeft: null, comment: "", current: 0, merit: null }],
  [
    { left: -1, comment: [], current: "15", double: false },
    { daysLeft: Infinity, comment: "", current: 15, merit: "double" },
  ],
  [
    { left: "12", next: true, triple: true, name: " Salt &amp; Pepper ", description: "Win <b>3</b> fights" },
    { daysLeft: 12, merit: "next", name: "Salt & Pepper", description: "Win 3 fights" },
  ],
])("%j is read", (json, award) => expect(awardOf(json)).toMatchObject(award));

test("what has no known end comes last when the soonest come first", () => {
  const awards = [{}, { left: -1 }, { left: 3 }, { left: 9 }].map((json) => awardOf(json)!);
  const days = (sort: "daysAsc" | "daysDes") => sortAwards(awards, sort).map(({ daysLeft }) => daysLeft);
  expect([days("daysAsc"), days("daysDes")]).toEqual([
    [3, 9, Infinity, null],
    [Infinity, 9, 3, null],
  ]);
});
