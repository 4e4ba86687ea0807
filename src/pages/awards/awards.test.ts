/*
 * Checks consent, loading, pinning and sessions of the awards against a local game, and the
 * parsing and sorting of single awards. Each test starts with a new app that is signed in as the
 * first player, and with an empty list of logged texts. Tests of the page's state give consent
 * before they look at awards, because nothing is requested without it. Races between requests are
 * staged with delayed promises, replaced responses or faults in the local server.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { honorOrMedalFromJson } from "../../models/awards/award.ts";
import { sortAwards } from "../../models/awards/awards_sort.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { AwardsState } from "./awards_state.ts";

let app: TestApp;
let loggedTexts: string[];
let stopLogListener: () => void;
beforeEach(async () => {
  loggedTexts = [];
  // Starts before the app is created and stops after it has ended, so that texts logged during
  // start and end are gathered too.
  stopLogListener = redirectLogTo(({ text }) => loggedTexts.push(text));
  app = await createTestApp({ withLocalGame: true });
  Object.assign(the("UserController"), { apiKey: app.game.firstPlayerApiKey, playerId: 1 });
});
afterEach(async () => {
  await app.end();
  stopLogListener();
});

/**
 * The defaults come before the spread, so a case can override them. The detour through JSON text
 * gives the parser the kind of object that the JSON reader produces.
 */
const parseAward = (json: object) =>
  honorOrMedalFromJson("12", "Crimes", readJsonObject(JSON.stringify({ awardType: "Honor", achieve: 0.5, ...json })));

test("sends the API key to Ovik only after the player has agreed", async () => {
  const fetchAwards = vi.spyOn(app.awardsWebsite, "fetchAwardsJson");
  const state = new AwardsState();
  await state.onShown();
  // Showing the page without consent must not lead to a single request.
  expect([state.hasConsent, fetchAwards.mock.calls.length]).toEqual([false, 0]);
  await state.giveConsent();
  expect(state.isLoaded).toBe(true);
  // A new state has to find the consent that the first one stored, and load without asking again.
  const nextState = new AwardsState();
  await nextState.onShown();
  expect([
    nextState.shownAwards.length > 500,
    nextState.graphBarsOfShownCategories.length > 500,
    nextState.getAchievedAndTotalOfCategory("crimes").total,
  ]).toEqual([true, true, 40]);
  // Hiding all categories counts as a filter, and it empties the list.
  nextState.setAllCategoriesShown(false);
  expect([nextState.shownAwards, nextState.isFiltering]).toEqual([[], true]);
});

test("doesn't ask for consent again while the stored choice is being loaded a second time", async () => {
  const state = new AwardsState();
  const delayedConsent = Promise.withResolvers<boolean>();
  // The first read of the stored choice answers at once; the second stays open until the test
  // resolves it.
  vi.spyOn(prefs, "getAwardsAllowed").mockResolvedValueOnce(false).mockReturnValueOnce(delayedConsent.promise);
  onTestFinished(() => void vi.restoreAllMocks());
  // Both calls start before either is awaited, so the second one is still reading while consent is
  // given.
  const [first, second] = [state.onShown(), state.onShown()];
  await first;
  await state.giveConsent();
  // This late answer is outdated by now and must not undo the consent.
  delayedConsent.resolve(false);
  await second;
  expect(state.hasConsent).toBe(true);
});

test("keeps the site's order for an unknown sort setting", async () => {
  const loadAwardIds = async (sort: string) => {
    await prefs.setAwardsSort(sort);
    const state = new AwardsState();
    await state.onShown();
    await state.giveConsent();
    return state.shownAwards.map(({ id }) => id);
  };
  // The runs are awaited one after another, because they all write the same stored sort setting.
  const [byName, bySite, standard] = [
    await loadAwardIds("nameAsc"),
    await loadAwardIds("bySize"),
    await loadAwardIds(""),
  ];
  expect(standard).toEqual(byName);
  expect(bySite).not.toEqual(byName);
  // These ids are the start of the site's own order, so the list was left as it came and not
  // merely sorted in another way.
  expect(bySite.slice(0, 3)).toEqual(["100", "101", "102"]);
});

test("pins awards on the site, with a separate session for each player", async () => {
  const state = new AwardsState();
  await state.giveConsent();
  const awards = the("AwardsProvider");
  const unachievedAwards = state.shownAwards.filter(({ achieve }) => achieve < 1).slice(0, 4);
  for (const award of unachievedAwards.slice(0, 3)) expect(await awards.addPinned(award)).toBe(true);
  // Three pins are the limit, so the fourth is refused with false instead of an error.
  expect(await awards.addPinned(unachievedAwards[3]!)).toBe(false);
  // Empties only the local list. The load that follows has to bring the three pins back from the
  // site.
  awards.replacePinnedListLocally([]);
  await state.load();
  // Both sides are sorted, since only the set of pinned awards matters here and not their order.
  expect(awards.pinnedList.map(({ id }) => id).sort()).toEqual(
    unachievedAwards
      .slice(0, 3)
      .map(({ id }) => id)
      .sort(),
  );
  expect(await awards.removePinned(unachievedAwards[0]!)).toBe(true);

  // Switches to the second player within the same app. The first player still has two pins on the
  // site, and none of them may show up here.
  Object.assign(the("UserController"), { apiKey: "KuvoLocalPlayer2", playerId: 2 });
  await state.load();
  expect(awards.pinnedList).toEqual([]);
  the("UserController").apiKey = "NobodysKey123456";
  await state.load();
  expect(state.errorCause).toBe("user");
  // The logged texts cover both players and the failed load; none may contain one of these
  // patterns.
  expect(loggedTexts.join("\n")).not.toMatch(/guard-|visit-|Basic /);
});

test("keeps an award that is pinned while the list is being loaded", async () => {
  const state = new AwardsState();
  await state.giveConsent();
  const awards = the("AwardsProvider");
  const award = state.shownAwards.find(({ achieve }) => achieve < 1)!;
  // Fetched before the award is pinned, so this response doesn't list it.
  const olderResponse = await app.awardsWebsite.fetchAwardsJson(app.game.firstPlayerApiKey);
  // Pins the award in the middle of the request and then answers with the older list. The load
  // must not drop the new pin because of it.
  vi.spyOn(app.awardsWebsite, "fetchAwardsJson").mockImplementationOnce(async () => {
    await awards.addPinned(award);
    return olderResponse;
  });
  await state.load();
  expect(awards.isPinned(award)).toBe(true);
});

/**
 * Asks the local server to disturb requests to the given path: the tests below use it to slow one
 * down or to replace a number of answers.
 */
const simulateFault = (fault: object) =>
  fetch(`http://127.0.0.1:${app.game.port}/control/fault`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(fault),
  });

test("waits for a running pin request before it loads the list", async () => {
  const { firstPlayerApiKey } = app.game;
  await simulateFault({ on: "/awards/pin/", seconds: 0.3 });
  // Deliberately not awaited: the slowed request has to be still running when the list is
  // requested. That list must already contain award 12.
  const pinRequest = app.awardsWebsite.togglePin(firstPlayerApiKey, "12");
  expect(await app.awardsWebsite.fetchAwardsJson(firstPlayerApiKey)).toContain('"pinnedAwards":["12"]');
  await pinRequest;
});

test("starts a new session once when the site has ended the old one", async () => {
  const { firstPlayerApiKey } = app.game;
  await app.awardsWebsite.fetchAwardsJson(firstPlayerApiKey);
  // The count tells how many answers are spoiled. One is overcome by a second attempt; nine last
  // longer than the attempts do, so the fetch rejects.
  const endSession = (times: number) => simulateFault({ on: "/awards/", answer: "nonsense", times });
  expect((await endSession(1)).ok).toBe(true);
  expect(await app.awardsWebsite.fetchAwardsJson(firstPlayerApiKey)).toContain("pinnedAwards");
  await endSession(9);
  await expect(app.awardsWebsite.fetchAwardsJson(firstPlayerApiKey)).rejects.toThrow("can't be read");
});

// The cases cover the loose forms of the input: a missing limit becomes null and -1 becomes
// infinity, numbers may arrive as strings, and a list in place of a comment becomes empty text. If
// both "next" and "triple" are set, "next" wins.
test.each([
  [{}, { daysLeft: null, comment: "", current: 0, highlightReason: null }],
  [
    { left: -1, comment: [], current: "15", double: false },
    { daysLeft: Infinity, comment: "", current: 15, highlightReason: "double" },
  ],
  [
    { left: "12", next: true, triple: true, name: " Salt &amp; Pepper ", description: "Win <b>3</b> fights" },
    { daysLeft: 12, highlightReason: "next", name: "Salt & Pepper", description: "Win 3 fights" },
  ],
])("parses an award: %j", (json, award) => expect(parseAward(json)).toMatchObject(award));

test("sorts awards without a known deadline last", () => {
  const awards = [{}, { left: -1 }, { left: 3 }, { left: 9 }].map((json) => parseAward(json)!);
  const getDaysLeft = (sort: "daysAsc" | "daysDes") => sortAwards(awards, sort).map(({ daysLeft }) => daysLeft);
  // Null stays last in both directions. Infinity takes part in the sorting, so it moves from third
  // place to first.
  expect([getDaysLeft("daysAsc"), getDaysLeft("daysDes")]).toEqual([
    [3, 9, Infinity, null],
    [Infinity, 9, 3, null],
  ]);
});
