/*
 * Drives `StakeoutsController` through simulated time and checks which players are requested,
 * which alerts and toasts appear, and what is stored. Each test stores stakeouts as JSON text,
 * starts the controller, then moves a stopped clock so that a check runs every two seconds against
 * a mocked profile request. Alerts collect in `shownAlerts` and toasts in `toasts`; both are
 * shared between the helpers and the tests and start empty for each test. Mocked responses must be
 * set before the second in which the controller asks for them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import { Life } from "../../models/profile/shared_blocks.ts";
import { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError, tooManyRequestsErrorId } from "../api/api_error.ts";
import { stakeoutKinds } from "./stakeout_kinds.ts";
import { StakeoutsController } from "./stakeouts_controller.ts";

const startTime = 1_700_000_000_000;
const minuteMs = 60_000;
const emptyStatus = { description: null, details: null, color: null, until: null };
/**
 * Life is 600 of 1000, exactly 60%, so the tests can set the life limit just at or just above it.
 */
const createProfile = (id: string, state = "Okay", more: Partial<BasicProfileModel> = {}): BasicProfileModel => ({
  ...BasicProfileModel.createEmptyRecord(),
  playerId: Number(id),
  name: `P${id}`,
  status: { ...emptyStatus, state },
  lastAction: { status: "Idle", timestamp: startTime / 1000, relative: "" },
  life: { ...Life.createEmptyRecord(), current: 600, maximum: 1000 },
  ...more,
});
/**
 * The stored player was in hospital a minute ago and is watched for "okay". As the default profile
 * says "Okay", the first fetch yields one alert unless a test changes a field. A minute exceeds
 * the 28 seconds of rest, so the first check may fetch the player.
 */
const createStoredStakeout = (id: string, more: Partial<Stakeout> = {}) =>
  writeJson(
    Stakeout.toJson({
      ...Stakeout.createEmptyRecord(),
      id,
      name: `P${id}`,
      status: { ...emptyStatus, state: "Hospital" },
      lastAction: { status: null, timestamp: null, relative: null },
      lastFetch: startTime - minuteMs,
      okayEnabled: true,
      hospitalLast: true,
      landedLast: true,
      ...more,
    }),
  );

let app: TestApp;
const getProfile = vi.spyOn(ApiCallsV1, "getOtherProfileBasic");
const shownAlerts: string[] = [];
let toasts: string[];
beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(startTime);
  registerMock("UserController", { apiKey: "key" });
  // The spy outlives a single test, so calls and one-time responses left by the previous test must
  // go before the default response is set.
  getProfile.mockReset().mockImplementation(async (id) => createProfile(id));
  toasts = recordToasts(({ text }) => text);
});
afterEach(async () => {
  // Emptied in place, because the alert callback and the tests hold this same array.
  shownAlerts.length = 0;
  clock.reset();
  await app.end();
});

/**
 * Stores the texts before the controller exists, since its list loads them from the preferences.
 * The timer starts only after loading, so that the first check comes two seconds later with all
 * players present.
 */
async function startController(...texts: string[]) {
  await prefs.setStakeouts(texts);
  const showAlert = vi.fn<ConstructorParameters<typeof StakeoutsController>[0]>((stakeout, news) => {
    // Joins the events of one call into one text, so that the length of `shownAlerts` counts
    // alerts and not events.
    shownAlerts.push(news.map((kind) => `${stakeout.name} ${kind.getAlertTextAfterName(stakeout)}`).join(" "));
  });
  const stakeouts = registerAndInitInstance("StakeoutsController", new StakeoutsController(showAlert));
  await Promise.all([stakeouts.stakeoutList.whenLoaded, the("SettingsProvider").whenLoaded]);
  stakeouts.startTimer();
  return stakeouts;
}
/**
 * Lets chains of promises settle without moving the clock. It relies on the real `setImmediate`,
 * so a test that fakes timers must leave that one alone.
 */
const waitForPromises = async () => {
  for (let turn = 0; turn < 20; turn++) await new Promise((done) => setImmediate(done));
};
/**
 * Goes second by second and lets the requests of each check settle before the next, so that every
 * fetch is recorded with the time at which it was due.
 */
async function passSeconds(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    clock.step(1000);
    taskTicker.runDueTasks();
    await waitForPromises();
  }
}
const getRequestedIds = () => getProfile.mock.calls.map(([id]) => id);

test("fetches one player every two seconds, last in the list first, each at most every 28 seconds, and only enabled stakeouts", async () => {
  const stakeouts = await startController(
    createStoredStakeout("1"),
    createStoredStakeout("2", { okayEnabled: false }),
    createStoredStakeout("3"),
    createStoredStakeout("4"),
  );
  const fetchTimes = new Map<string, number[]>();
  getProfile.mockImplementation(async (id) => {
    fetchTimes.set(id, [...(fetchTimes.get(id) ?? []), (clock.now() - startTime) / 1000]);
    // Player 4 fails each time, so `lastFetch` stays old and only the controller's own check times
    // keep the requests apart.
    return id === "4" ? new ApiError() : createProfile(id);
  });
  await passSeconds(8);
  // The checks at 2, 4, 6 and 8 seconds pick 4, 3, 2 and 1. Player 2 has no enabled alert, but
  // still uses up a turn without a request.
  expect(getRequestedIds()).toEqual(["4", "3", "1"]);
  await passSeconds(92);
  for (const playerFetchTimes of fetchTimes.values()) {
    expect(playerFetchTimes.length).toBeGreaterThan(2);
    // `slice(1)` shifts the indexes by one, so `turn` points to the fetch before `at`. The gaps
    // are 30 seconds: after 28 the rest isn't over yet, as it must be exceeded, and the next check
    // comes two seconds later.
    for (const [turn, at] of playerFetchTimes.slice(1).entries())
      expect(at - playerFetchTimes[turn]!).toBeGreaterThan(28);
  }
  const requestCount = getProfile.mock.calls.length;
  stakeouts.stopTimer();
  await passSeconds(60);
  stakeouts.startTimer();
  stakeouts.disableStakeouts();
  await passSeconds(60);
  expect(getProfile).toHaveBeenCalledTimes(requestCount);
});

test("fetches players while the user's fights cost many requests, but leaves the last ones to the fights", async () => {
  await startController(createStoredStakeout("1"), createStoredStakeout("2"));
  const sendRequests = async (count: number) => {
    for (let n = 0; n < count; n++) await ApiCallsV1.getTravel();
  };
  // After 84 requests a check may still fetch player 2. One more request makes the next check
  // return before it picks player 1.
  await sendRequests(84);
  await passSeconds(2);
  await sendRequests(1);
  await passSeconds(2);
  expect(getRequestedIds()).toEqual(["2"]);
});

/**
 * Counts back from the first fetch, two seconds after the start. 10,800 seconds are 3 full hours,
 * which is more than the limit of 2. 10,740 round down to 2, and still do at the second fetch 30
 * seconds later.
 */
const createOfflineAction = (seconds: number) => ({
  lastAction: { status: "Offline", timestamp: startTime / 1000 + 2 - seconds, relative: "" },
});
const allKindsEnabled = Object.fromEntries(stakeoutKinds.map(({ enabledField }) => [enabledField, true]));
// Stored fields override the hospital default, and the "Jail" state keeps the enabled "okay" alert
// out of the way. For life, 600 * 100 is less than 61 * 1000 but not less than 60 * 1000. The last
// two cases lie on either side of the delay limit: a gap of exactly 60 minutes at the first fetch
// still alerts, one millisecond more doesn't.
test.each<[string, Partial<Stakeout>, BasicProfileModel, string[]]>([
  ["out of hospital", {}, createProfile("1"), ["P1 is now OK!"]],
  ["no change", { okayLast: true }, createProfile("1"), []],
  [
    "two events at once",
    { ...allKindsEnabled, hospitalLast: false },
    createProfile("1", "Hospital", { revivable: 1 }),
    ["P1 has been hospitalized! P1 is now revivable!"],
  ],
  ["landed abroad", { landedEnabled: true, landedLast: false }, createProfile("1", "Abroad"), ["P1 has landed!"]],
  ["still in the air", { landedEnabled: true, landedLast: false }, createProfile("1", "Traveling"), []],
  [
    "little life",
    { lifeBelowPercentageEnabled: true, lifePercentageLimit: 61 },
    createProfile("1", "Jail"),
    ["P1 life is below 61%!"],
  ],
  ["enough life", { lifeBelowPercentageEnabled: true, lifePercentageLimit: 60 }, createProfile("1", "Jail"), []],
  [
    "three hours away",
    { offlineTimeEnabled: true, offlineTimeLimit: 2 },
    createProfile("1", "Jail", createOfflineAction(10_800)),
    ["P1 offline for longer than 2 hours!"],
  ],
  [
    "a minute less",
    { offlineTimeEnabled: true, offlineTimeLimit: 2 },
    createProfile("1", "Jail", createOfflineAction(10_740)),
    [],
  ],
  ["an hour ago", { lastFetch: startTime + 2000 - 60 * minuteMs }, createProfile("1"), ["P1 is now OK!"]],
  [
    "last fetch longer ago than the user's limit",
    { lastFetch: startTime + 1999 - 60 * minuteMs },
    createProfile("1"),
    [],
  ],
])(
  "shows an alert once for each watched event that has occurred: %s",
  async (_, storedFields, profile, expectedAlerts) => {
    await startController(createStoredStakeout("1", storedFields));
    getProfile.mockResolvedValue(profile);
    // Covers the fetches at 2 and 32 seconds. The second finds the same state, so it must not
    // repeat the alert.
    await passSeconds(40);
    expect(getProfile).toHaveBeenCalledTimes(2);
    expect(shownAlerts).toEqual(expectedAlerts);
  },
);

test("silences alerts for ten minutes, without alerting later to events from that time", async () => {
  const stakeouts = await startController(createStoredStakeout("1"));
  stakeouts.sleepStakeouts();
  await passSeconds(599);
  // Fetching goes on during the silence, which records the player as okay. That is why no alert
  // follows once the silence ends.
  expect(getProfile.mock.calls.length).toBeGreaterThan(10);
  await passSeconds(60);
  expect([shownAlerts, the("SettingsProvider").stakeoutsSleepTime]).toEqual([[], 0]);
  // The player has to leave the "Okay" state and be fetched in between, or the return to it
  // wouldn't count as new. 40 seconds are enough for at least one fetch.
  getProfile.mockImplementation(async (id) => createProfile(id, "Jail"));
  await passSeconds(40);
  getProfile.mockImplementation(async (id) => createProfile(id));
  await passSeconds(40);
  expect(shownAlerts).toEqual(["P1 is now OK!"]);
});

test("drops a response that arrives after a newer one", async () => {
  const stakeouts = await startController(createStoredStakeout("1"));
  const lateResponse = Promise.withResolvers<BasicProfileModel>();
  getProfile.mockReturnValueOnce(lateResponse.promise);
  await passSeconds(2);
  // Removing and adding the player sends request 2 while request 1 is still open, so the new
  // record carries the higher number.
  await stakeouts.stakeoutList.removePlayer(1);
  expect(await stakeouts.addStakeout("1")).toMatchObject({ success: true });
  await stakeouts.setAlertEnabled(stakeouts.stakeoutList.getPlayer(1)!, stakeoutKinds[0]!, true);
  // If this response were accepted, `okayLast` would become false, and the next fetch would give a
  // false alert.
  lateResponse.resolve(createProfile("1", "Hospital"));
  await waitForPromises();
  expect(stakeouts.stakeoutList.getPlayer(1)).toMatchObject({ okayLast: true, status: { state: "Okay" } });
  await passSeconds(60);
  expect(shownAlerts).toEqual([]);
});

test("gives no alert for a player's first known state, even if fetching it succeeds only later", async () => {
  const stakeouts = await startController(createStoredStakeout("1", { okayEnabled: false }));
  const enableAlert = () => stakeouts.setAlertEnabled(stakeouts.stakeoutList.getPlayer(1)!, stakeoutKinds[0]!, true);
  getProfile.mockResolvedValueOnce(new ApiError());
  await enableAlert();
  await waitForPromises();
  expect(getProfile).toHaveBeenCalledTimes(1);
  // The failed request at the start counts as a check, so the player rests until more than 28
  // seconds have passed. The fetch at 30 seconds then only records the state.
  await passSeconds(28);
  expect(getProfile).toHaveBeenCalledTimes(1);
  await passSeconds(10);
  expect([getProfile.mock.calls.length, shownAlerts]).toEqual([2, []]);
});

test("updates all players before alerts are enabled again, and reports a failure", async () => {
  const stakeouts = await startController(
    createStoredStakeout("1"),
    createStoredStakeout("2", { lastFetch: startTime }),
    createStoredStakeout("3", { okayEnabled: false }),
  );
  stakeouts.disableStakeouts();
  const profileResponse = Promise.withResolvers<BasicProfileModel>();
  getProfile.mockReturnValueOnce(profileResponse.promise);
  // Only player 1 is updated first: the data of player 2 is fresh, and player 3 has no enabled
  // alert.
  const enabling = stakeouts.enableStakeOuts();
  await waitForPromises();
  // Expects the setting to be saved at once, in case the client is closed now.
  expect([stakeouts.stakeoutsEnabled, await prefs.getStakeoutsEnabled()]).toEqual([false, true]);
  profileResponse.resolve(createProfile("1"));
  await enabling;
  expect([stakeouts.stakeoutsEnabled, getRequestedIds(), shownAlerts, toasts]).toEqual([true, ["1"], [], []]);

  // Makes the data of players 1 and 2 older than 30 seconds. Otherwise nobody would need an
  // update, and nothing could fail.
  clock.step(minuteMs);
  stakeouts.disableStakeouts();
  getProfile.mockResolvedValue(new ApiError());
  await stakeouts.enableStakeOuts();
  expect([stakeouts.stakeoutsEnabled, toasts]).toEqual([true, [expect.stringContaining("could not be updated")]]);
});

test.each([
  ["no error if others need the calls", false, 0, []],
  ["an error if the game refuses all calls", true, 1, [expect.stringContaining("could not be updated")]],
])("enables alerts after 20 seconds without an update, and reports %s", async (_, canSendBulkCall, calls, texts) => {
  const stakeouts = await startController(createStoredStakeout("1"));
  stakeouts.disableStakeouts();
  registerMock("ApiCallerController", { canSendBulkCall });
  getProfile.mockResolvedValue(new ApiError({ errorId: tooManyRequestsErrorId }));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const enabling = stakeouts.enableStakeOuts();
  // `enableStakeOuts` first awaits the loaded list, so its time limit must be given the chance to
  // start before the timers are advanced.
  await waitForPromises();
  vi.advanceTimersByTime(20_000);
  await enabling;
  expect([stakeouts.stakeoutsEnabled, getProfile.mock.calls.length, toasts]).toEqual([true, calls, texts]);

  registerMock("ApiCallerController", { canSendUrgentCall: true });
  getProfile.mockImplementation(async (id) => createProfile(id));
  // In the second case the refused request was sent at the start, so the next fetch comes exactly
  // at 30 seconds. It gives no alert, because the player couldn't be updated on enabling.
  await passSeconds(30);
  expect([stakeouts.stakeoutList.getPlayer(1), shownAlerts]).toMatchObject([{ status: { state: "Okay" } }, []]);
});

test("adds a player once, without alerts, and loads lists in the old format", async () => {
  const stakeouts = await startController(
    '{"id":"7","name":"Old","status":{},"lastAction":{},"okayEnabled":true}',
    "{}",
  );
  expect(await stakeouts.addStakeout("7")).toMatchObject({ success: false, errorReason: "already exists!" });
  await stakeouts.addStakeout("8");
  const storedStakeouts = (await prefs.getStakeouts()).map((text) => JSON.parse(text));
  // The empty record is gone. Player 7 gets the default of 50 offline hours, while an added player
  // starts with 2. `okayLast` is already true for player 8, so enabling that alert later doesn't
  // report the present state as news.
  expect(storedStakeouts).toMatchObject([
    { id: "7", okayEnabled: true, offlineTimeLimit: 50 },
    { id: "8", okayEnabled: false, okayLast: true, lifePercentageLimit: 50, offlineTimeLimit: 2 },
  ]);
  expect(Object.keys(storedStakeouts[1])).toHaveLength(23);
});
