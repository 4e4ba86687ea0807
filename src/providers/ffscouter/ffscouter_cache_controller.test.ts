/*
 * Checks the cache of battle-stats estimates: when it may send requests, how it batches them, how
 * long answers last, and what survives a restart or a change of player. A fake HTTP layer records
 * the ids and time of each request and lets the current `respond` function decide the reply. The
 * app's clock is stopped and stepped by hand, while the pauses between requests run in real time.
 * The last tests cover only how a single entry is displayed.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerFeatures } from "../../config/features.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { StoredBattleStatsEstimate } from "../../models/ffscouter/player_stats.ts";
import { ffscouterFeature } from "../../pages/ffscouter/register.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { UserController } from "../user_controller.ts";
import { FFScouterCacheController, FFScouterCacheEntry } from "./ffscouter_cache_controller.ts";

/**
 * Used both to set up the cache and to check the gaps: short enough for a quick test, long enough
 * to measure.
 */
const requestPauseMs = 40;

let platform: TestPlatform;
let settings: SettingsProvider;
let user: UserController;
let requests: { at: number; ids: number[] }[];
/**
 * Tests replace this to change the reply, to throw like a broken network, or to act while a
 * request is under way. Without a status, the reply counts as 200.
 */
let respond: (ids: number[]) => { status?: number; body: unknown } | Promise<{ status?: number; body: unknown }>;

beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(1_900_000_000_000);
  requests = [];
  respond = (ids) => ({ body: ids.map((id) => ({ player_id: id, bs_estimate: id * 1000, fair_fight: 2 })) });
  const request = async ({ url }: { url: string }) => {
    const ids = new URL(url).searchParams.get("targets")!.split(",").map(Number);
    // Recorded before `respond` runs, so requests that fail are counted too. `performance.now()`
    // is needed because the app's clock stands still.
    requests.push({ at: performance.now(), ids });
    const { status = 200, body } = await respond(ids);
    return {
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(body)),
    };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  user = registerAndInitInstance("UserController", new UserController());
  settings.ffScouterEnabledStatus = 1;
  user.apiKey = "SecretKey1234567";
});
afterEach(() => platform.end());

/**
 * Calling this again within a test stands for a restart: the new instance has only the stored
 * preferences to start from.
 */
const createCache = () =>
  registerAndInitInstance(
    "FFScouterCacheController",
    new FFScouterCacheController({ gatherMs: 0, pauseMs: requestPauseMs }),
  );
const createIds = (count: number, first = 1) => Array.from({ length: count }, (_, n) => first + n);
const createEntry = (values: Partial<StoredBattleStatsEstimate>) =>
  new FFScouterCacheEntry({ ...StoredBattleStatsEstimate.createEmptyRecord(), ...values });

test.each([
  ["the player hasn't decided", () => Object.assign(settings, { ffScouterEnabledStatus: -1 })],
  ["the player has switched it off", () => Object.assign(settings, { ffScouterEnabledStatus: 0 })],
  ["the server has switched it off", () => Object.assign(settings, { ffScouterEnabledStatusRemoteConfig: false })],
  ["nobody is signed in", () => user.removeUser()],
])("sends no request and shows no estimate while %s", async (_, disableService) => {
  // A separate key for the service is set as well, to show that it isn't enough once nobody is
  // signed in.
  user.alternativeFFScouterKeyEnabled = true;
  user.alternativeFFScouterKey = "OwnKey1234567890";
  const cache = createCache();
  await cache.ensureFresh([7]);
  const shownTexts: unknown[] = [];
  // Runs once at 7 × 1000 = "7.0k" and must run again by itself when the service is disabled, so
  // cards drop the estimate without a reload.
  const stop = autorun(() => shownTexts.push(cache.get(7)?.displayText));
  disableService();
  stop();
  expect(shownTexts).toEqual(["7.0k", undefined]);
  expect([cache.hasFresh(7), await cache.ensureFresh([8]), requests.length]).toEqual([false, 0, 1]);
});

test("combines the needs of many cards into few requests, with pauses and without duplicates", async () => {
  const cache = createCache();
  const cardRequests = createIds(60).map((id) => cache.ensureFresh([id, id + 1]));
  // Overlaps with the cards' ids 1 to 61, repeats 5 and adds two invalid ids. Only 400 different
  // players remain.
  const rosterRequest = cache.ensureFresh([...createIds(400), 5, 0, -3]);
  await cardRequests[0];
  // Sent after the first batch has returned: 3 is fresh by then, so only 900 is new and joins the
  // second batch.
  const lateRequest = cache.ensureFresh([3, 900]);
  expect([await rosterRequest, await lateRequest, ...(await Promise.all(cardRequests))]).toEqual([
    400,
    1,
    ...Array(60).fill(2),
  ]);
  // The 400 players fill one batch of 205 and leave 195; with 900 that makes 196.
  expect(requests.map(({ ids }) => ids.length)).toEqual([205, 196]);
  expect(new Set(requests.flatMap(({ ids }) => ids)).size).toBe(401);
  // Expects a request for a new player right afterwards to wait for the pause, too.
  await cache.ensureFresh([901]);
  const gaps = requests.slice(1).map(({ at }, n) => at - requests[n]!.at);
  expect(Math.min(...gaps)).toBeGreaterThan(requestPauseMs - 3);
});

test("requests unknown players again only after a day, and keeps an old estimate until there is a newer one", async () => {
  const cache = createCache();
  // Player 2 comes back without an estimate and player 3 not at all. Both still count as answered,
  // so they aren't requested again within the day.
  respond = () => ({ body: [{ player_id: 1, bs_estimate: 50 }, { player_id: 2 }] });
  expect(await cache.ensureFresh([1, 2, 3])).toBe(3);
  // One second short of a day; the next step completes it and makes all three due again.
  clock.step(86_399_000);
  expect(await cache.ensureFresh([1, 2, 3])).toBe(0);
  clock.step(1000);
  respond = () => {
    throw new PlatformError("network", "broken");
  };
  expect([await cache.ensureFresh([1, 2, 3]), cache.isServiceUnavailable]).toEqual([0, true]);
  expect(requests).toHaveLength(2);
  // The failed request must not erase the estimate of 50, although it is out of date.
  expect([1, 2, 3].map((id) => cache.get(id)?.estimatedTotalStats)).toEqual([50, undefined, undefined]);
});

test("stops all requests if the service doesn't know the API key", async () => {
  const cache = createCache();
  respond = () => ({ status: 401, body: { code: 6, error: "unknown key" } });
  // 500 players would need three batches, but the refusal of the first ends the rest. A refused
  // key isn't reported as an unavailable service.
  expect([await cache.ensureFresh(createIds(500)), cache.isServiceUnavailable]).toEqual([0, false]);
  expect(requests).toHaveLength(1);
});

test("keeps estimates over a restart, but drops damaged ones and those of another player", async () => {
  await createCache().ensureFresh([1, 2]);
  // Estimates are stored some time after the request has finished, so the test polls for them.
  await expect.poll(prefs.getFFScouterStatsCache).toContain('"fair_fight":2.0');
  const stored = await prefs.getFFScouterStatsCache();
  // Matches player 1 only, as player 2 has an estimate of 2000.
  await prefs.setFFScouterStatsCache(stored.replace('"bs_estimate":1000', '"bs_estimate":"many"'));
  const cache = createCache();
  // Expects a request for player 1 only, whose stored estimate is damaged.
  expect(await cache.ensureFresh([1, 2])).toBe(1);
  expect(requests.at(-1)?.ids).toEqual([1]);

  registerFeatures([ffscouterFeature, { onDifferentPlayerSignedIn: () => settings.resetPlayerSettingsInMemory() }]);
  const createProfile = (playerId: number, userApiKey: string) => ({ ...user.basic!, playerId, userApiKey }) as never;
  // Signing in with the key already in use keeps both the consent and the estimates.
  user.setUserDetails(createProfile(7, "SecretKey1234567"));
  expect([settings.ffScouterEnabledStatus, cache.get(2)?.estimatedTotalStats]).toEqual([1, 2000]);
  // Another player signs in while the request is running, so its answer belongs to the previous
  // player and must be dropped.
  respond = (ids) => {
    user.setUserDetails(createProfile(8, "AnotherKey123456"));
    return { body: ids.map((id) => ({ player_id: id, bs_estimate: 1 })) };
  };
  await cache.ensureFresh([3]);
  expect(settings.ffScouterEnabledStatus).toBe(-1);
  // Agrees again for the new player; otherwise the missing estimates could be due to the service
  // being off.
  settings.ffScouterEnabledStatus = 1;
  expect([2, 3].map((id) => cache.get(id))).toEqual([undefined, undefined]);
  await expect.poll(prefs.getFFScouterStatsCache).toBe("[]");
});

test("keeps only the newest 3,000 estimates", async () => {
  // `cached_at` equals the id, so lower ids are older. Adding player 9,000 makes 3,011 entries,
  // and the 11 oldest, 1 to 11, must go.
  const oldEstimates = createIds(3_010).map((id) => ({ player_id: id, bs_estimate: 5, cached_at: id }));
  await prefs.setFFScouterStatsCache(JSON.stringify(oldEstimates));
  const cache = createCache();
  await cache.ensureFresh([9_000]);
  expect([11, 12, 9_000].map((id) => cache.get(id) !== undefined)).toEqual([false, true, true]);
});

// The service's own text wins unless it is empty; otherwise the number is shortened to one
// decimal, and below a thousand it stays as it is.
test.each([
  [{ bsEstimate: 5, bsEstimateHuman: "five" }, "five"],
  [{ bsEstimate: 1_234_567_890, bsEstimateHuman: "" }, "1.2B"],
  [{ bsEstimate: 2_500_000 }, "2.5M"],
  [{ bsEstimate: 15_000 }, "15.0k"],
  [{ bsEstimate: 999 }, "999"],
  [{}, "N/A"],
])("writes the estimate %o as %s", (values, text) => expect(createEntry(values).displayText).toBe(text));

test("shows by colour who is stronger", () => {
  // Against an estimate of 1200, totals from 1080 to 1320, which is 10% either way, are orange;
  // 1000 is red and 1400 green. A total of 0 is orange rather than red, just like a missing
  // estimate.
  const colors = [0, 1000, 1080, 1100, 1320, 1400].map((total) => createEntry({ bsEstimate: 1200 }).ffsColor(total));
  expect(colors).toEqual(["orange", "red", "orange", "orange", "orange", "green"]);
  expect(createEntry({}).ffsColor(1000)).toBe("orange");
});
