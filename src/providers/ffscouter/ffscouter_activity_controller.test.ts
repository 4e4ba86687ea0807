/*
 * Checks how activity patterns are fetched, cached and folded, with a fake HTTP layer in place of
 * the network. Each test gets a fresh platform, a stopped clock and a signed-in player who has
 * agreed to the service. The fake records the query of each request and the highest number running
 * at once, and replies according to the shared `status`, which tests change between calls. The
 * last tests leave the network out and fold handmade buckets directly.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { UserController } from "../user_controller.ts";
import { FFScouterActivityPattern } from "./activity_pattern.ts";
import { FFScouterActivityController } from "./ffscouter_activity_controller.ts";

const daySeconds = 86_400;

let platform: TestPlatform;
let settings: SettingsProvider;
let controller: FFScouterActivityController;
let requests: URLSearchParams[];
let maxParallelRequests: number;
/**
 * Read only when a reply is built, so a change also affects requests that are still running.
 */
let status: number;

beforeEach(async () => {
  platform = await createTestPlatform();
  // With the clock stopped, cached responses and refusals age only when a test steps it.
  clock.stopAt(1_900_000_000_000);
  requests = [];
  maxParallelRequests = 0;
  status = 200;
  let runningRequestCount = 0;
  const request = async ({ url }: { url: string }) => {
    requests.push(new URL(url).searchParams);
    maxParallelRequests = Math.max(maxParallelRequests, ++runningRequestCount);
    // Keeps each request open for a moment. Without this wait, requests would never overlap and
    // the parallel count would prove nothing.
    await new Promise((done) => setTimeout(done, 1));
    runningRequestCount--;
    const activityResponse = {
      meta: { bucket_seconds: 3600 },
      buckets: [{ ts: 0, activity_score: 1, active_ratio: 0.25 }],
    };
    // A status of 500 still carries a valid activity body, so a null result then comes from the
    // status alone.
    const reply = status === 401 ? { code: 6, error: "Unknown key" } : activityResponse;
    return {
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(reply)),
    };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  settings.ffScouterEnabledStatus = 1;
  registerAndInitInstance("UserController", new UserController()).apiKey = "SecretKey1234567";
  controller = new FFScouterActivityController();
});
afterEach(() => platform.end());

test("requests each player of a long list once, and only a few at a time", async () => {
  const ids = Array.from({ length: 50 }, (_, n) => n + 1);
  // Asks for each id twice in the same moment: 100 calls must share 50 requests.
  const patterns = await Promise.all([...ids, ...ids].map((id) => controller.playerActivityCache.fetchResponse(id)));
  expect(patterns.every((pattern) => pattern?.hasData)).toBe(true);
  expect([requests.length, maxParallelRequests]).toEqual([50, 4]);
  // The window depends on the clock, so only its length is compared: 7 × 86,400 = 604,800 seconds.
  const { start, end, ...otherParameters } = Object.fromEntries(requests[0]!);
  expect([otherParameters, Number(end) - Number(start)]).toEqual([
    { key: "SecretKey1234567", target: "1", bucket: "900" },
    604_800,
  ]);
});

test("caches a response for six hours, and never caches a failure", async () => {
  status = 500;
  expect(await controller.factionActivityCache.fetchResponse(7)).toBeNull();
  status = 200;
  // 0.25 is the bucket's active ratio. The player cache would give its activity score, 1, instead.
  expect((await controller.factionActivityCache.fetchResponse(7))?.values[0]).toBe(0.25);
  // Exactly six hours later the response still counts as fresh; the extra second below makes it
  // expire.
  clock.step(21_600_000);
  await controller.factionActivityCache.fetchResponse(7);
  expect(requests).toHaveLength(2);
  clock.step(1000);
  expect(controller.factionActivityCache.getCachedResponse(7)).toBeNull();
  await controller.factionActivityCache.fetchResponse(7);
  expect(requests).toHaveLength(3);
});

test("stops requests with an unknown API key for a short time", async () => {
  status = 401;
  await Promise.all(Array.from({ length: 50 }, (_, n) => controller.playerActivityCache.fetchResponse(n + 1)));
  // The first few requests are already under way when the refusal arrives; the ones still waiting
  // must then give up unsent.
  expect(requests.length).toBeLessThan(10);
  status = 200;
  // The service would answer now, but the refusal is still remembered, and it lasts until 20
  // seconds have passed.
  expect(await controller.playerActivityCache.fetchResponse(1)).toBeNull();
  clock.step(20_000);
  expect(await controller.playerActivityCache.fetchResponse(1)).not.toBeNull();
});

test("drops waiting requests when the player switches the service off", async () => {
  const allRequests = Array.from({ length: 20 }, (_, n) => controller.playerActivityCache.fetchResponse(n + 1));
  await allRequests[0];
  settings.ffScouterEnabledStatus = 0;
  await Promise.all(allRequests);
  expect(requests.length).toBeLessThan(10);
  // Player 1 was answered before the switch, yet the cached pattern must not be shown while the
  // service is off.
  expect(controller.playerActivityCache.getCachedResponse(1)).toBeNull();
});

const createBucket = (ts: number, activityScore: number) => ({
  ts,
  activityScore,
  activePlayers: null,
  activeRatio: null,
});

// Each row ends with the expected slot count and the values of hours 0, 1 and 23. In the first,
// scores 1 and 0 at two midnights average to 0.5, and -3600 wraps round to second 82,800, which is
// hour 23. With five-minute slots, one active slot of twelve gives 1/12.
test.each([
  [
    "averages several days",
    3600,
    [createBucket(daySeconds, 1), createBucket(2 * daySeconds, 0), createBucket(-3600, 1)],
    24,
    [0.5, 0, 1],
  ],
  ["uses slots of five minutes if the response has no length", null, [createBucket(300, 1)], 288, [1 / 12, 0, 0]],
  ["averages four quarters of an hour into one hour", 900, [createBucket(0, 1), createBucket(900, 1)], 96, [0.5, 0, 0]],
  ["ignores slots with a length of 0", 0, [createBucket(0, 1)], 0, [0, 0, 0]],
  ["ignores slots that are longer than a day", 90_000, [createBucket(0, 1)], 0, [0, 0, 0]],
])("%s", (_, bucketSeconds, buckets, slots, [first, second, last]) => {
  const pattern = FFScouterActivityPattern.fold({ bucketSeconds, buckets }, ({ activityScore }) => activityScore);
  const hours = pattern.hourly();
  expect([pattern.values.length, hours.length, hours[0], hours[1], hours[23]]).toEqual([
    slots,
    24,
    first,
    second,
    last,
  ]);
  // A whole number of days is midnight, so slot 0 is read. An empty pattern has no slot at all and
  // must give 0.
  clock.stopAt(daySeconds * 1000);
  expect(pattern.valueAt()).toBe(pattern.values[0] ?? 0);
});
