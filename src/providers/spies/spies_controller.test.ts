/*
 * Runs the spies controller against a local sandbox server, from the request through parsing and
 * storage to lookup, and checks the age texts. Every test gets a new platform, sandbox and
 * controller, which share the module's variables. Where the content or timing of a response
 * matters, the test calls `holdResponses` and answers the requests itself; fetches before that
 * call go to the sandbox. Tests that set no source rely on "ovik" being the initial one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { registerFeatures } from "../../config/features.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { clock } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { UserController } from "../user_controller.ts";
import { spiesFeature as feature } from "./register.ts";
import { isOlderThanMonth, SpiesController, statsOld } from "./spies_controller.ts";

let platform: TestPlatform;
let game: RunningSandbox;
let settings: SettingsProvider;
let user: UserController;
let spies: SpiesController;
let loggedTexts: string[];
let stopLog: () => void;

beforeEach(async () => {
  loggedTexts = [];
  stopLog = redirectLogTo(({ text }) => loggedTexts.push(text));
  // The sandbox needs a folder before it starts, and the final platform needs the running sandbox.
  // So a first platform only supplies the folder and is then replaced.
  platform = await createTestPlatform();
  game = await startSandbox({ stateFolder: platform.folder });
  await platform.end();
  platform = await createTestPlatform({ localGameServer: game });
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  user = registerAndInitInstance("UserController", new UserController());
  user.apiKey = game.firstPlayerApiKey;
  spies = new SpiesController();
  // Finishes the initial load, so that `refreshSpyList` doesn't have to wait for the store in the
  // tests.
  await spies.whenLoaded;
});
afterEach(async () => {
  clock.reset();
  await platform.end();
  await game.close();
  // Comes last, so that texts logged while the platform and the sandbox close are still
  // redirected.
  stopLog();
});

/** Holds back the site's responses until the test sends them. */
function holdResponses() {
  // Responders are in the order of the requests. Tests call `responders[0]` right after
  // `refreshSpyList()` without awaiting, so the request must start synchronously.
  const responders: ((body: unknown, status?: number) => void)[] = [];
  vi.spyOn(platform.http, "request").mockImplementation(
    () =>
      new Promise((done) => {
        responders.push((body, status = 200) =>
          done({
            status,
            reason: "",
            headers: {},
            setCookieHeaders: [],
            body: new TextEncoder().encode(JSON.stringify(body)),
          }),
        );
      }),
  );
  return responders;
}
/**
 * Numbers the spies from "1", and these keys become their player ids. Without arguments it gives
 * `{ spies: {} }`, a valid empty list.
 */
const createOvikResponse = (...players: object[]) => ({
  spies: Object.fromEntries(players.map((one, n) => [String(n + 1), one])),
});
const getSpyNames = () => spies.spyListFromChosenSource.spies.map(({ playerName }) => playerName);

test.each(["ovik", "zendraStats"] as const)(
  "loads stored spies of %s after a restart, with their age",
  async (source) => {
    settings.spiesSource = source;
    expect(await spies.refreshSpyList()).toBe(true);
    const { spyListFromChosenSource } = spies;
    expect(spyListFromChosenSource.spies.length).toBeGreaterThan(20);
    const restartedController = new SpiesController();
    await restartedController.whenLoaded;
    expect(restartedController.spyListFromChosenSource).toEqual(spyListFromChosenSource);
    const { playerId, total } = spyListFromChosenSource.spies.find((spy) => spy.total.value > 0)!;
    // Now the spy belongs to the source that isn't chosen, so `findSpy` reaches it only while
    // mixed sources are allowed.
    settings.spiesSource = source === "ovik" ? "zendraStats" : "ovik";
    expect(restartedController.findSpy(playerId)?.total).toEqual(total);
    settings.allowMixedSpiesSources = false;
    expect(restartedController.findSpy(playerId)).toBe(undefined);
    restartedController.deleteSpies();
    // A third controller shows that the store was emptied too, not just the lists in memory.
    const finalController = new SpiesController();
    await finalController.whenLoaded;
    expect(
      Object.values(finalController.listsBySource).map(({ spies, fetchedAt }) => [spies.length, fetchedAt]),
    ).toEqual([
      [0, 0],
      [0, 0],
    ]);
  },
);

test("ignores a cancelled fetch, and uses the result of the next one", async () => {
  const responders = holdResponses();
  const firstFetch = spies.refreshSpyList();
  spies.cancelRequests();
  const secondFetch = spies.refreshSpyList();
  responders[0]!(createOvikResponse({ target_name: "Late" }));
  // The late response must neither store "Late" nor clear the running request, which already
  // belongs to the second fetch.
  expect([await firstFetch, spies.runningRequestSourceAndId === null, getSpyNames()]).toEqual([false, false, []]);
  responders[1]!(createOvikResponse({ target_name: "Otter" }));
  expect([await secondFetch, spies.runningRequestSourceAndId, getSpyNames()]).toEqual([true, null, ["Otter"]]);
});

// The body "x" is valid JSON but no object. Status 500 comes with an otherwise acceptable empty
// list, so only the status can cause the rejection. Changing the API key changes the request path,
// which the controller compares after the response.
test.each([
  ["nonsense", () => {}, "x"],
  ["an error", () => {}, createOvikResponse(), 500],
  ["spies that can't be parsed", () => {}, createOvikResponse({ strength: "much" })],
  ["a response for the former user", () => Object.assign(user, { apiKey: "AnotherKey123456" }), createOvikResponse({})],
])("keeps the old list after %s, and logs no API key", async (_, actDuringFetch, body, status = 200) => {
  // Fetches a real list before responses are held back, so that there is an old list to keep.
  await spies.refreshSpyList();
  const oldList = spies.spyListFromChosenSource;
  const responders = holdResponses();
  const fetching = spies.refreshSpyList();
  actDuringFetch();
  responders[0]!(body, status);
  expect(await fetching).toBe(false);
  expect(spies.spyListFromChosenSource).toBe(oldList);
  expect(loggedTexts.join()).not.toContain(game.firstPlayerApiKey);
});

const createZendraStatsResponse = (otherFields: object) => ({ status: true, message: "", user: null, ...otherFields });
// The boolean tells whether the body counts as "no spies". `{ detail: {} }` fails because "detail"
// is no player id, so none of its entries can be read.
test.each([
  ["ovik", null, true],
  ["ovik", { spies: [] }, true],
  ["ovik", { spies: {} }, true],
  ["ovik", {}, false],
  ["ovik", { error: { code: 2, error: "Incorrect key" } }, false],
  ["ovik", { spies: { detail: {} } }, false],
  ["ovik", { spies: null, error: "Try again later" }, false],
  ["zendraStats", createZendraStatsResponse({ spies: [] }), true],
  ["zendraStats", createZendraStatsResponse({ spies: null }), true],
  ["zendraStats", createZendraStatsResponse({}), false],
  ["zendraStats", createZendraStatsResponse({ spies: ["Incorrect key"] }), false],
  ["zendraStats", createZendraStatsResponse({ spies: null, status: false, message: "User not found." }), false],
] as const)("accepts the response of %s as an empty list: %j, %s", async (source, body, isList) => {
  settings.spiesSource = source;
  await spies.refreshSpyList();
  const responders = holdResponses();
  const fetching = spies.refreshSpyList();
  responders[0]!(body);
  // A rejected response leaves the list from the first fetch, so both values are equal: true and
  // empty, or false and not empty.
  expect([await fetching, spies.spyListFromChosenSource.spies.length === 0]).toEqual([isList, isList]);
});

test("keeps the spies when the same player signs in again, and deletes them for another player", async () => {
  // The feature's sign-in handler finds the controller through the registry, so the tested
  // instance must be registered there.
  registerAndInitInstance("SpiesController", spies);
  registerFeatures([feature]);
  const signInAs = (playerId: number) =>
    user.setUserDetails({
      ...OwnProfileBasic.createEmptyRecord(),
      playerId,
      userApiKey: game.firstPlayerApiKey,
      userApiKeyValid: true,
    });
  signInAs(7);
  await spies.refreshSpyList();
  user.removeUser();
  signInAs(7);
  expect(spies.spyListFromChosenSource.spies.length).toBeGreaterThan(0);
  signInAs(8);
  expect(spies.spyListFromChosenSource.spies).toEqual([]);
});

test("finds a spy by player id, else by name if the spy has no id, and skips damaged spies", async () => {
  const responders = holdResponses();
  const fetching = spies.refreshSpyList();
  // The key takes precedence over `target_id`, so Otter has id 7, not 9. The empty key leaves
  // Nameless without an id. Entry 9 is skipped because its name is a number.
  const spiesById = {
    "": { target_name: "Nameless", speed: 3 },
    7: { target_id: "9", target_name: "Otter", speed: 7 },
    8: { target_name: "Badger", speed: null },
    9: { target_name: 5 },
  };
  responders[0]!({ spies: spiesById });
  expect(await fetching).toBe(true);
  const getSpeed = (id: string, name?: string) => spies.findSpy(id, name)?.speed.value;
  // Id 8 finds Badger despite the name Otter, and its null speed reads as -1. Otter can't be found
  // by name because it has an id, but Nameless can.
  expect([
    getSpeed("7"),
    getSpeed("8", "Otter"),
    getSpeed("5", "Otter"),
    getSpeed("5", "Nameless"),
    getSpeed("9"),
  ]).toEqual([7, -1, undefined, 3, undefined]);
});

test("formats an age in whole days, months of 30 days, and years", () => {
  // Covers both sides of each limit: 364 days are trunc(364 / 30) = 12 months, 365 days are 1
  // year. A time in the future, -1, counts as today.
  const days = [-1, 0.9, 1, 29, 30, 364, 365, 730];
  expect(days.map((ago) => statsOld(clock.now() / 1000 - ago * 86_400))).toEqual([
    "Updated today",
    "Updated today",
    "1 day old",
    "29 days old",
    "1 month old",
    "12 months old",
    "1 year old",
    "2 years old",
  ]);
  // The limit is 2,630,016,000 ms, about 30.44 days, so it lies between these two ages.
  expect([29, 31].map((ago) => isOlderThanMonth(clock.now() / 1000 - ago * 86_400))).toEqual([false, true]);
  expect([null, 0, -1].map(statsOld)).toEqual(Array(3).fill("unknown age"));
});
