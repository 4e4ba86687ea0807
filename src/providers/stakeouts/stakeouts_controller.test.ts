import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { register, the } from "../../config/registry.ts";
import { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import { Life } from "../../models/profile/shared_blocks.ts";
import { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { prefs } from "../../services/prefs.ts";
import { standIn, type TestApp, testApp } from "../../testing.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { stakeoutKinds } from "./stakeout_kinds.ts";
import { StakeoutsController } from "./stakeouts_controller.ts";

const start = 1_700_000_000_000;
const minute = 60_000;
const status = { description: null, details: null, color: null, until: null };
const profileOf = (id: string, state = "Okay", more: Partial<BasicProfileModel> = {}): BasicProfileModel => ({
  ...BasicProfileModel.empty(),
  playerId: Number(id),
  name: `P${id}`,
  status: { ...status, state },
  lastAction: { status: "Idle", timestamp: start / 1000, relative: "" },
  life: { ...Life.empty(), current: 600, maximum: 1000 },
  ...more,
});
const stored = (id: string, more: Partial<Stakeout> = {}) =>
  writeJson(
    Stakeout.toJson({
      ...Stakeout.empty(),
      id,
      name: `P${id}`,
      status: { ...status, state: "Hospital" },
      lastAction: { status: null, timestamp: null, relative: null },
      lastFetch: start - minute,
      okayEnabled: true,
      hospitalLast: true,
      landedLast: true,
      ...more,
    }),
  );

let app: TestApp;
const ask = vi.spyOn(ApiCallsV1, "getOtherProfileBasic");
const told: string[] = [];
let toasts: string[];
beforeEach(async () => {
  app = await testApp();
  clock.stopAt(start);
  standIn("UserController", { apiKey: "key" });
  ask.mockReset().mockImplementation(async (id) => profileOf(id));
  toasts = recordToasts(({ text }) => text);
});
afterEach(async () => {
  told.length = 0;
  clock.reset();
  await app.end();
});

async function begin(...texts: string[]) {
  await prefs.setStakeouts(texts);
  const tell = vi.fn<ConstructorParameters<typeof StakeoutsController>[0]>((stakeout, news) => {
    told.push(news.map((kind) => `${stakeout.name} ${kind.getAlertText(stakeout)}`).join(" "));
  });
  const stakeouts = register("StakeoutsController", new StakeoutsController(tell));
  await Promise.all([stakeouts.list.loaded, the("SettingsProvider").loaded]);
  stakeouts.startTimer();
  return stakeouts;
}
const settle = async () => {
  for (let turn = 0; turn < 20; turn++) await new Promise((done) => setImmediate(done));
};
async function pass(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    clock.step(1000);
    ticker.tick();
    await settle();
  }
}
const asked = () => ask.mock.calls.map(([id]) => id);

test("fetches one player every two seconds, last in the list first, each at most every 28 seconds, and only enabled stakeouts", async () => {
  const stakeouts = await begin(stored("1"), stored("2", { okayEnabled: false }), stored("3"), stored("4"));
  const times = new Map<string, number[]>();
  ask.mockImplementation(async (id) => {
    times.set(id, [...(times.get(id) ?? []), (clock.now() - start) / 1000]);
    return id === "4" ? new ApiError() : profileOf(id);
  });
  await pass(8);
  expect(asked()).toEqual(["4", "3", "1"]);
  await pass(92);
  for (const all of times.values()) {
    expect(all.length).toBeGreaterThan(2);
    for (const [turn, at] of all.slice(1).entries()) expect(at - all[turn]!).toBeGreaterThan(28);
  }
  const before = ask.mock.calls.length;
  stakeouts.stopTimer();
  await pass(60);
  stakeouts.startTimer();
  stakeouts.disableStakeouts();
  await pass(60);
  expect(ask).toHaveBeenCalledTimes(before);
});

const offline = (seconds: number) => ({
  lastAction: { status: "Offline", timestamp: start / 1000 + 2 - seconds, relative: "" },
});
const allEnabled = Object.fromEntries(stakeoutKinds.map(({ enabledField }) => [enabledField, true]));
test.each<[string, Partial<Stakeout>, BasicProfileModel, string[]]>([
  ["out of hospital", {}, profileOf("1"), ["P1 is now OK!"]],
  ["it was so before", { okayLast: true }, profileOf("1"), []],
  [
    "two at once",
    { ...allEnabled, hospitalLast: false },
    profileOf("1", "Hospital", { revivable: 1 }),
    ["P1 has been hospitalized! P1 is now revivable!"],
  ],
  ["landed abroad", { landedEnabled: true, landedLast: false }, profileOf("1", "Abroad"), ["P1 has landed!"]],
  ["still in the air", { landedEnabled: true, landedLast: false }, profileOf("1", "Traveling"), []],
  [
    "little life",
    { lifeBelowPercentageEnabled: true, lifePercentageLimit: 61 },
    profileOf("1", "Jail"),
    ["P1 life is below 61%!"],
  ],
  ["enough life", { lifeBelowPercentageEnabled: true, lifePercentageLimit: 60 }, profileOf("1", "Jail"), []],
  [
    "three hours away",
    { offlineTimeEnabled: true, offlineTimeLimit: 2 },
    profileOf("1", "Jail", offline(10_800)),
    ["P1 offline for longer than 2 hours!"],
  ],
  ["a minute less", { offlineTimeEnabled: true, offlineTimeLimit: 2 }, profileOf("1", "Jail", offline(10_740)), []],
  ["an hour ago", { lastFetch: start + 2000 - 60 * minute }, profileOf("1"), ["P1 is now OK!"]],
  ["longer ago than the player cares", { lastFetch: start + 1999 - 60 * minute }, profileOf("1"), []],
])("the player hears what has come true, once: %s", async (_, before, profile, news) => {
  await begin(stored("1", before));
  ask.mockResolvedValue(profile);
  await pass(40);
  expect(ask).toHaveBeenCalledTimes(2);
  expect(told).toEqual(news);
});

test("silences alerts for ten minutes, without alerting later to events from that time", async () => {
  const stakeouts = await begin(stored("1"));
  stakeouts.sleepStakeouts();
  await pass(599);
  expect(ask.mock.calls.length).toBeGreaterThan(10);
  await pass(60);
  expect([told, the("SettingsProvider").stakeoutsSleepTime]).toEqual([[], 0]);
  ask.mockImplementation(async (id) => profileOf(id, "Jail"));
  await pass(40);
  ask.mockImplementation(async (id) => profileOf(id));
  await pass(40);
  expect(told).toEqual(["P1 is now OK!"]);
});

test("drops a response that arrives after a newer one", async () => {
  const stakeouts = await begin(stored("1"));
  const late = Promise.withResolvers<BasicProfileModel>();
  ask.mockReturnValueOnce(late.promise);
  await pass(2);
  await stakeouts.list.remove(1);
  expect(await stakeouts.addStakeout("1")).toMatchObject({ success: true });
  await stakeouts.setEnabled(stakeouts.list.get(1)!, stakeoutKinds[0]!, true);
  late.resolve(profileOf("1", "Hospital"));
  await settle();
  expect(stakeouts.list.get(1)).toMatchObject({ okayLast: true, status: { state: "Okay" } });
  await pass(60);
  expect(told).toEqual([]);
});

test("gives no alert for a player's first known state, even if fetching it succeeds only later", async () => {
  const stakeouts = await begin(stored("1", { okayEnabled: false }));
  const switchOn = () => stakeouts.setEnabled(stakeouts.list.get(1)!, stakeoutKinds[0]!, true);
  ask.mockResolvedValueOnce(new ApiError());
  await switchOn();
  await settle();
  expect(ask).toHaveBeenCalledTimes(1);
  await pass(28);
  expect(ask).toHaveBeenCalledTimes(1);
  await pass(10);
  expect([ask.mock.calls.length, told]).toEqual([2, []]);
});

test("updates all players before alerts are enabled again, and reports a failure", async () => {
  const stakeouts = await begin(stored("1"), stored("2", { lastFetch: start }), stored("3", { okayEnabled: false }));
  stakeouts.disableStakeouts();
  const answer = Promise.withResolvers<BasicProfileModel>();
  ask.mockReturnValueOnce(answer.promise);
  const enabling = stakeouts.enableStakeOuts();
  await settle();
  // The setting is saved at once, in case the page is closed now.
  expect([stakeouts.stakeoutsEnabled, await prefs.getStakeoutsEnabled()]).toEqual([false, true]);
  answer.resolve(profileOf("1"));
  await enabling;
  expect([stakeouts.stakeoutsEnabled, asked(), told, toasts]).toEqual([true, ["1"], [], []]);

  clock.step(minute);
  stakeouts.disableStakeouts();
  ask.mockResolvedValue(new ApiError());
  await stakeouts.enableStakeOuts();
  expect([stakeouts.stakeoutsEnabled, toasts]).toEqual([true, [expect.stringContaining("could not be updated")]]);
});

test("adds a player once, without alerts, and loads lists in the old format", async () => {
  const stakeouts = await begin('{"id":"7","name":"Old","status":{},"lastAction":{},"okayEnabled":true}', "{}");
  expect(await stakeouts.addStakeout("7")).toMatchObject({ success: false, errorReason: "already exists!" });
  await stakeouts.addStakeout("8");
  const kept = (await prefs.getStakeouts()).map((text) => JSON.parse(text));
  expect(kept).toMatchObject([
    { id: "7", okayEnabled: true, offlineTimeLimit: 50 },
    { id: "8", okayEnabled: false, okayLast: true, lifePercentageLimit: 50, offlineTimeLimit: 2 },
  ]);
  expect(Object.keys(kept[1])).toHaveLength(23);
});
