/*
 * Runs the loot page's state in a test app whose three data sources are replaced: the cloud
 * database, the game's answer for a boss, and the schedule service. The replacements read the
 * variables below at the time of each call, so a test can change a variable between two loads to
 * simulate new data or a failure. `beforeEach` resets these variables, stops the clock and creates
 * a new page state. From then on time moves only when a test steps the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { type TargetModel, targetModelFromJson } from "../../models/chaining/target_model.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { getPayloadDestination } from "../../providers/notification_and_link_destinations.ts";
import { getLootLevel } from "../../services/loot_levels.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { LootPageState } from "./loot_page_state.ts";
import { getLevelReminderId, rangersAttackReminderId } from "./loot_reminders.ts";

/** A full hour, in epoch seconds. */
const nowSeconds = 1_798_200_000;
const minuteSeconds = 60;

let app: TestApp;
/**
 * Keyed by database path. A missing path reads as null, like a value that was set to null.
 */
let databaseValues: Record<string, unknown>;
/** Response of the Loot Rangers schedule service; null: the service is unavailable. */
let scheduleResponse: object | null;
let scheduleStatusCode: number;
/**
 * When each boss leaves the hospital according to the game, in epoch seconds; 0: not in hospital. Undefined: the
 * request for the boss fails.
 */
let hospitalUntilByBossId: Record<string, number | undefined>;
let pageState: LootPageState;

/**
 * Boss 19 isn't clear and has no name, so the tests expect it to be missing from the attack order
 * although `order` lists it.
 */
const scheduledNpcs = {
  4: { name: "Drizzle", clear: true },
  15: { name: "Thistle, N-1", clear: true },
  19: { clear: false },
};
/**
 * `clear` is the time of the next attack in epoch seconds, or 0 if none is scheduled. An `attack`
 * of true together with 0 stands for an attack that is going on without a scheduled time.
 */
const createSchedule = (clear: number, attack = false, reason: string | null = null) => ({
  time: { clear, current: nowSeconds, attack, reason },
  npcs: scheduledNpcs,
  order: [15, 19, 4],
});

beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(nowSeconds * 1000);
  // The uneven spaces in the id list check that ids are trimmed. Boss 20 is listed but has no
  // hospital time, so it must not appear among the loaded bosses.
  databaseValues = {
    "loot/npcs": " 4, 15 ,19,20",
    "loot/hospital": { 4: nowSeconds - 100, 15: nowSeconds - 3000, 19: nowSeconds + 600 },
    "loot/lootRangersActive": true,
  };
  scheduleResponse = createSchedule(nowSeconds + 30 * minuteSeconds);
  scheduleStatusCode = 200;
  hospitalUntilByBossId = { 4: 0, 15: 0, 19: nowSeconds + 660, 20: 0 };
  app.cloud.readRealtimeValue = async (path) => databaseValues[path] ?? null;
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(async (id): Promise<TargetModel | ApiError> => {
    const until = hospitalUntilByBossId[id];
    // Compares with undefined because 0 is a valid value here and means that the boss isn't in
    // hospital.
    if (until === undefined) return new ApiError({ errorId: 17 });
    const profile = { name: `Boss ${id}`, status: { state: until ? "Hospital" : "Okay", until } };
    return targetModelFromJson(JSON.stringify(profile));
  });
  vi.spyOn(app.http, "request").mockImplementation(async () => {
    if (!scheduleResponse) throw new Error("nobody there");
    return {
      status: scheduleStatusCode,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(scheduleResponse)),
    };
  });
  pageState = new LootPageState();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await app.end();
});

/**
 * Offsets count from the fixed start time, not from the clock, so they stay the same after a test
 * steps the clock.
 */
const getReleaseOffsets = () =>
  Object.fromEntries(pageState.bosses.map(({ id, hospout }) => [id, hospout - nowSeconds]));

test("raises a boss's loot level exactly at the level times", () => {
  // Takes the second before, at and after each of the five level times. Around 1,800 the levels
  // are 1, 2, 2, which is the second half of "001112" in the expected string.
  const secondsAfterRelease = [0, 1_800, 5_400, 12_600, 27_000].flatMap((at) => [at - 1, at, at + 1]);
  const levels = secondsAfterRelease.map((seconds) => getLootLevel(nowSeconds, (nowSeconds + seconds) * 1000)).join("");
  expect(levels).toBe("001112223334445");
});

test("loads once the cloud knows a new user", async () => {
  app.cloud.readRealtimeValue = async () => {
    throw new PlatformError("refused", "UNAUTHENTICATED");
  };
  // Reads fail until this recovery step runs, so the load succeeds only if it calls the step and
  // then reads again.
  const userReady = async () => {
    app.cloud.readRealtimeValue = async (path) => databaseValues[path] ?? null;
  };
  registerMock("AuthRecovery", { ensureCloudUserIfReachable: userReady });
  await pageState.load();
  expect(pageState).toMatchObject({ isLoaded: true, loadError: null });
});

test("uses the game's release time for bosses back in hospital, the database's for others, and skips bosses without a time", async () => {
  await pageState.load();
  // The game reports 660 for boss 19, but the database's 600 is expected to stay. In the second
  // load 661 replaces it: a gap of 60 seconds is tolerated, 61 is not.
  expect(getReleaseOffsets()).toEqual({ 15: -3000, 4: -100, 19: 600 });
  // Boss 4 is back in hospital and takes the game's time. The request for boss 15 fails, which
  // sets the error but keeps the database's time.
  hospitalUntilByBossId = { 4: nowSeconds + 900, 15: undefined, 19: nowSeconds + 661 };
  await pageState.load();
  expect(getReleaseOffsets()).toEqual({ 15: -3000, 4: 900, 19: 661 });
  expect(pageState.loadError).not.toBeNull();
  expect(pageState.getBoss("4")?.status).toBe("hospitalized");
});

test("reuses recent data, retries a failed first load, and keeps data when a refresh fails", async () => {
  databaseValues["loot/hospital"] = null;
  await pageState.loadRemindersAndStaleData();
  expect([pageState.isLoaded, pageState.loadError]).toEqual([false, expect.any(String)]);
  // The clock hasn't moved since the failed load, so this shows that a failure doesn't count as
  // recent data.
  databaseValues["loot/hospital"] = { 4: nowSeconds };
  await pageState.loadRemindersAndStaleData();
  expect([getReleaseOffsets(), pageState.loadError]).toEqual([{ 4: 0 }, null]);
  // Makes the next real load fail. After 9 seconds no error appears, because the data is still
  // reused; after 10 seconds in total the load runs, sets the error and leaves the old boss in
  // place.
  databaseValues["loot/npcs"] = null;
  clock.step(9_000);
  await pageState.loadRemindersAndStaleData();
  expect(pageState.loadError).toBeNull();
  clock.step(1_000);
  await pageState.loadRemindersAndStaleData();
  expect([getReleaseOffsets(), pageState.loadError]).toEqual([{ 4: 0 }, expect.any(String)]);
});

test("sorts bosses by the schedule, and refreshes it at most once a minute while no attack is ahead", async () => {
  await pageState.load();
  expect(pageState.shownRangersSchedule?.npcsInAttackOrder.map(({ id }) => id)).toEqual(["15", "4"]);
  expect(pageState.bosses.map(({ id }) => id)).toEqual(["15", "4", "19"]);
  const requestSpy = vi.mocked(app.http.request);
  // Refreshes twice after moving the clock, so a result of 1 also proves that the second call made
  // no request of its own.
  const countRequests = async (seconds: number) => {
    requestSpy.mockClear();
    clock.step(seconds * 1000);
    await pageState.refreshScheduleIfDue();
    await pageState.refreshScheduleIfDue();
    return requestSpy.mock.calls.length;
  };
  // The attack is 30 minutes ahead, so nothing is due after 29. One more minute reaches it and
  // causes a single request.
  expect(await countRequests(29 * minuteSeconds)).toBe(0);
  scheduleResponse = createSchedule(0, true);
  expect(await countRequests(minuteSeconds)).toBe(1);
  expect(pageState.shownRangersSchedule?.isUnscheduledAttackOngoing).toBe(true);
  expect(await countRequests(minuteSeconds - 1)).toBe(0);

  // Simulates the end of the attack: its targets are in hospital.
  scheduleResponse = createSchedule(0, false, "tea");
  hospitalUntilByBossId[4] = nowSeconds + 9_000;
  expect(await countRequests(1)).toBe(1);
  expect(pageState.shownRangersSchedule).toMatchObject({
    isUnscheduledAttackOngoing: false,
    resumeConditionText: "tea",
  });
  // Only the schedule was refreshed since boss 4 changed, so the end of the attack must have
  // reloaded the bosses as well.
  expect(getReleaseOffsets()).toMatchObject({ 4: 9_000 });

  // An error status is expected to leave a schedule in place, while a request that throws is
  // expected to clear it.
  scheduleStatusCode = 502;
  await countRequests(minuteSeconds);
  expect(pageState.shownRangersSchedule?.resumeConditionText).toBe("tea");
  scheduleResponse = null;
  await countRequests(minuteSeconds);
  expect(pageState.shownRangersSchedule).toBeNull();
});

test("updates reminders when a boss's time changes, but keeps their original lead time", async () => {
  await pageState.load();
  const settings = the("SettingsProvider");
  await pageState.reminders.toggleReminder(getLevelReminderId("4", 3));
  await pageState.reminders.toggleReminder(rangersAttackReminderId);
  // Chooses 10 minutes after the reminders were set. The level reminder must still come 30 seconds
  // ahead: release at 900, level 3 after another 5,400, minus 30.
  settings.lootNotificationAhead = "7";
  hospitalUntilByBossId[4] = nowSeconds + 900;
  await pageState.load();
  const [attack, level] = (await app.notifications.getScheduledNotifications()).sort((one, other) => one.at - other.at);
  expect(level).toMatchObject({
    id: 40043,
    title: "Boss 4 loot",
    body: "Approaching level 3!",
    payload: "400-4",
    at: (nowSeconds + 900 + 5_400 - 30) * 1000,
  });
  expect(attack).toMatchObject({ title: "Loot Rangers attack!", body: "Order: Thistle, N-1, Drizzle" });
  // The first name contains a comma, so the payload must give back two names, not three.
  expect(getPayloadDestination(attack!.payload!, settings)).toMatchObject({
    lootRangersAttack: { ids: ["15", "4"], names: ["Thistle, N-1", "Drizzle"] },
  });

  // Checks that the attack reminder stays while the schedule is unavailable or the attack has begun early, and is removed
  // once the schedule lists no attack.
  for (const response of [null, createSchedule(0, true)]) {
    scheduleResponse = response;
    await pageState.load();
    expect(pageState.reminders.isReminderSet(rangersAttackReminderId)).toBe(true);
  }
  scheduleResponse = createSchedule(0);
  await pageState.load();
  expect(pageState.reminders.isReminderSet(rangersAttackReminderId)).toBe(false);
});

// Alarms fall on whole minutes: 40:50 minus 2 minutes is 38:50, rounded down to 38. Timers keep
// the seconds. Code "9" doesn't exist for timers, so the longest lead time of 10 minutes applies
// and gives 30:50.
test.each([
  // Expects reminders for boss 15, which reaches level 3 in 40 minutes and 50 seconds.
  ["alarm", "1", 38 * minuteSeconds],
  ["alarm", "exact", 40 * minuteSeconds],
  ["timer", "0", 40 * minuteSeconds + 20],
  ["timer", "9", 30 * minuteSeconds + 50],
] as const)("schedules a %s with lead time code %o in %i seconds", async (type, lead, seconds) => {
  databaseValues["loot/hospital"] = { 15: nowSeconds + 50 - 50 * minuteSeconds };
  const settings = the("SettingsProvider");
  settings.lootNotificationType = type;
  settings[type === "alarm" ? "lootAlarmAhead" : "lootTimerAhead"] = lead;
  await pageState.load();
  await pageState.reminders.toggleReminder(getLevelReminderId("15", 3));
  expect(await app.alarms.getScheduledAlarms()).toMatchObject([{ kind: type, at: (nowSeconds + seconds) * 1000 }]);
  // Toggling the same id again removes the reminder, and its alarm or timer has to go with it.
  await pageState.reminders.toggleReminder(getLevelReminderId("15", 3));
  expect(await app.alarms.getScheduledAlarms()).toEqual([]);
});
