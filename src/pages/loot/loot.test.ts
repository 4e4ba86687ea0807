import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { type TargetModel, targetModelFromJson } from "../../models/chaining/target_model.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { getPayloadDestination } from "../../providers/entry_routes.ts";
import { getLootLevel } from "../../services/loot_levels.ts";
import { standIn, type TestApp, testApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { LootPageState } from "./loot_page_state.ts";
import { attackSubject, levelSubject } from "./loot_reminders.ts";

/** On a full hour. */
const now = 1_798_200_000;
const minute = 60;

let app: TestApp;
let realtime: Record<string, unknown>;
/** What the schedule service answers; null: nothing. */
let schedule: object | null;
let status: number;
/** Until when a boss is in hospital, as the game says; 0: not at all. Undefined: the game doesn't answer. */
let hospital: Record<string, number | undefined>;
let state: LootPageState;

const npcs = { 4: { name: "Drizzle", clear: true }, 15: { name: "Thistle, N-1", clear: true }, 19: { clear: false } };
const planned = (clear: number, attack = false, reason: string | null = null) => ({
  time: { clear, current: now, attack, reason },
  npcs,
  order: [15, 19, 4],
});

beforeEach(async () => {
  app = await testApp();
  clock.stopAt(now * 1000);
  realtime = {
    "loot/npcs": " 4, 15 ,19,20",
    "loot/hospital": { 4: now - 100, 15: now - 3000, 19: now + 600 },
    "loot/lootRangersActive": true,
  };
  schedule = planned(now + 30 * minute);
  status = 200;
  hospital = { 4: 0, 15: 0, 19: now + 660, 20: 0 };
  app.cloud.readRealtime = async (path) => realtime[path] ?? null;
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(async (id): Promise<TargetModel | ApiError> => {
    const until = hospital[id];
    if (until === undefined) return new ApiError({ errorId: 17 });
    const told = { name: `Boss ${id}`, status: { state: until ? "Hospital" : "Okay", until } };
    return targetModelFromJson(JSON.stringify(told));
  });
  vi.spyOn(app.http, "request").mockImplementation(async () => {
    if (!schedule) throw new Error("nobody there");
    return {
      status,
      reason: "",
      headers: {},
      cookies: [],
      body: new TextEncoder().encode(JSON.stringify(schedule)),
    };
  });
  state = new LootPageState();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await app.end();
});

const released = () => Object.fromEntries(state.bosses.map(({ id, hospout }) => [id, hospout - now]));

test("a boss's loot rises at its moments, to the second", () => {
  const rises = [0, 1_800, 5_400, 12_600, 27_000].flatMap((at) => [at - 1, at, at + 1]);
  const levels = rises.map((seconds) => getLootLevel(now, (now + seconds) * 1000)).join("");
  expect(levels).toBe("001112223334445");
});

test("whoever comes right after entering their key waits until the cloud knows them", async () => {
  app.cloud.readRealtime = async () => {
    throw new PlatformError("refused", "UNAUTHENTICATED");
  };
  const userReady = async () => {
    app.cloud.readRealtime = async (path) => realtime[path] ?? null;
  };
  standIn("AuthRecovery", { userReady });
  await state.load();
  expect(state).toMatchObject({ isLoaded: true, fault: null });
});

test("a boss who went back into hospital follows the game, others the database; those without a time aren't shown", async () => {
  await state.load();
  expect(released()).toEqual({ 15: -3000, 4: -100, 19: 600 });
  hospital = { 4: now + 900, 15: undefined, 19: now + 661 };
  await state.load();
  expect(released()).toEqual({ 15: -3000, 4: 900, 19: 661 });
  expect(state.fault).not.toBeNull();
  expect(state.boss("4")?.status).toBe("hospitalized");
});

test("who comes back soon sees what was there; a page that couldn't load tries anew, and a failed refresh empties nothing", async () => {
  realtime["loot/hospital"] = null;
  await state.open();
  expect([state.isLoaded, state.fault]).toEqual([false, expect.any(String)]);
  realtime["loot/hospital"] = { 4: now };
  await state.open();
  expect([released(), state.fault]).toEqual([{ 4: 0 }, null]);
  realtime["loot/npcs"] = null;
  clock.step(9_000);
  await state.open();
  expect(state.fault).toBeNull();
  clock.step(1_000);
  await state.open();
  expect([released(), state.fault]).toEqual([{ 4: 0 }, expect.any(String)]);
});

test("the schedule's order comes first; once its attack has begun it is asked for news, once a minute at most", async () => {
  await state.load();
  expect(state.plan?.npcs.map(({ id }) => id)).toEqual(["15", "4"]);
  expect(state.bosses.map(({ id }) => id)).toEqual(["15", "4", "19"]);
  const ask = vi.mocked(app.http.request);
  const asked = async (seconds: number) => {
    ask.mockClear();
    clock.step(seconds * 1000);
    await state.follow();
    await state.follow();
    return ask.mock.calls.length;
  };
  expect(await asked(29 * minute)).toBe(0);
  schedule = planned(0, true);
  expect(await asked(minute)).toBe(1);
  expect(state.plan?.isOngoing).toBe(true);
  expect(await asked(minute - 1)).toBe(0);

  // It is over: whom it has hit is in hospital.
  schedule = planned(0, false, "tea");
  hospital[4] = now + 9_000;
  expect(await asked(1)).toBe(1);
  expect(state.plan).toMatchObject({ isOngoing: false, reason: "tea" });
  expect(released()).toMatchObject({ 4: 9_000 });

  status = 502;
  await asked(minute);
  expect(state.plan?.reason).toBe("tea");
  schedule = null;
  await asked(minute);
  expect(state.plan).toBeNull();
});

test("a reminder says what comes, moves with its boss and keeps the lead that it was set with", async () => {
  await state.load();
  const settings = the("SettingsProvider");
  await state.reminders.toggle(levelSubject("4", 3));
  await state.reminders.toggle(attackSubject);
  settings.lootNotificationAhead = "7";
  hospital[4] = now + 900;
  await state.load();
  const [attack, level] = (await app.notifications.pending()).sort((one, other) => one.at - other.at);
  expect(level).toMatchObject({
    id: 40043,
    title: "Boss 4 loot",
    body: "Approaching level 3!",
    payload: "400-4",
    at: (now + 900 + 5_400 - 30) * 1000,
  });
  expect(attack).toMatchObject({ title: "Loot Rangers attack!", body: "Order: Thistle, N-1, Drizzle" });
  expect(getPayloadDestination(attack!.payload!, settings)).toMatchObject({
    chain: { ids: ["15", "4"], names: ["Thistle, N-1", "Drizzle"] },
  });

  // Nobody knows: it stays. There is none: it goes.
  schedule = null;
  await state.load();
  expect(state.reminders.isSet(attackSubject)).toBe(true);
  schedule = planned(0);
  await state.load();
  expect(state.reminders.isSet(attackSubject)).toBe(false);
});

test.each([
  // Level 3 of boss 15 comes 40 minutes from now, and another 50 seconds.
  ["alarm", "1", 38 * minute],
  ["alarm", "exact", 40 * minute],
  ["timer", "0", 40 * minute + 20],
  ["timer", "9", 30 * minute + 50],
] as const)("%s with the lead %o comes in %i seconds", async (kind, lead, seconds) => {
  realtime["loot/hospital"] = { 15: now + 50 - 50 * minute };
  const settings = the("SettingsProvider");
  settings.lootNotificationType = kind;
  settings[kind === "alarm" ? "lootAlarmAhead" : "lootTimerAhead"] = lead;
  await state.load();
  await state.reminders.toggle(levelSubject("15", 3));
  expect(await app.alarms.pending()).toMatchObject([{ kind, at: (now + seconds) * 1000 }]);
  await state.reminders.toggle(levelSubject("15", 3));
  expect(await app.alarms.pending()).toEqual([]);
});
