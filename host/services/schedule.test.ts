import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { BarsStatusCooldownsModel } from "../../src/models/chaining/bars_status_cooldowns_model.ts";
import { targetModelFromJson } from "../../src/models/chaining/target_model.ts";
import type { Alarm, CheckedReminderEvent, ScheduledNotification } from "../../src/platform/notifications.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject } from "../../src/utils/exact_json.ts";
import { updateDueReminder } from "../due_reminders.ts";
import type { HostConfig } from "../host_config.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";
import { getBackgroundWorkContext } from "./background_work.ts";

const noon = Date.UTC(2026, 5, 1, 12);
const minute = 60_000;
let folder: string;
let device: TestPlatform;

/** Starts a host whose clock shows this time. */
async function startHostAt(at: number) {
  device = await createTestPlatform({ folder });
  clock.stopAt(at);
}
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-schedule-"));
  await startHostAt(noon);
});
afterEach(async () => {
  await device.end();
  rmSync(folder, { recursive: true, force: true });
});

const createNotification = (id: number, at: number, title = `n${id}`, purpose = "war"): ScheduledNotification => ({
  purpose,
  id,
  at,
  title,
  body: "",
  payload: `300-${id}`,
  channel: { id: "Manual war medium", name: "Manual war medium", description: "" },
});
const createAlarm = (id: string, at: number): Alarm => ({
  id,
  at,
  kind: "alarm",
  message: "Lands soon",
  vibrate: true,
  silent: false,
});
const getShownTitles = async () => (await device.notifications.getShownNotifications()).map(({ title }) => title);
const getPendingIds = async () => (await device.notifications.getScheduledNotifications()).map(({ id }) => id);

test("shows notifications in order of time, without cancelled or rescheduled ones", async () => {
  const { notifications } = device;
  await notifications.schedule(createNotification(666, noon + 3 * minute, "release"));
  await notifications.schedule(createNotification(666, noon + 2 * minute, "chat", "chat"));
  await notifications.schedule(createNotification(7, noon + minute, "cancelled"));
  await notifications.schedule(createNotification(8, noon + minute, "old plan"));
  await notifications.schedule(createNotification(8, noon + 9 * minute, "new plan"));
  await notifications.cancel("war", 7);
  expect(await getPendingIds()).toEqual([666, 666, 8]);
  clock.step(5 * minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["chat", "release"]));
  expect(await getPendingIds()).toEqual([8]);
  await notifications.cancel("war");
  expect([await getShownTitles(), await getPendingIds()]).toEqual([["chat"], []]);
});

test("shows a notification on time without a jump of the clock", async () => {
  clock.reset();
  await device.notifications.schedule(createNotification(1, clock.now() + 60));
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["n1"]));
  expect((await device.notifications.getShownNotifications())[0]!.lateMs).toBe(0);
});

test("doesn't miss a notification that becomes due during a check", async () => {
  // Each call of `clock.now()` advances the clock, so that the notification becomes due between two calls.
  for (let readCount = 0; readCount < 6; readCount++) {
    const at = noon + (readCount + 1) * minute;
    let now = at - readCount - 1;
    const clockSpy = vi.spyOn(clock, "now").mockImplementation(() => now++);
    onTestFinished(() => clockSpy.mockRestore());
    await device.notifications.schedule(createNotification(readCount, at));
    await vi.waitFor(async () => expect(await getShownTitles()).toContain(`n${readCount}`));
  }
});

test("delivers what was missed while the host was stopped once, and marks it as late", async () => {
  await device.notifications.schedule(createNotification(1, noon + minute));
  await device.alarms.setAlarm(createAlarm("travel", noon + minute));
  await device.end();

  await startHostAt(noon + 2 * minute);
  const shownTitles: string[] = [];
  device.on("notification.shown", ({ title, lateMs }) => shownTitles.push(`${title} ${lateMs / minute}`));
  void device.alarms;
  await vi.waitFor(() => expect(shownTitles).toEqual(["n1 1", "Alarm 1"]));
  await vi.waitFor(async () => expect(await device.alarms.getScheduledAlarms()).toEqual([]));
  await device.end();

  await startHostAt(noon + 3 * minute);
  device.on("notification.shown", ({ title }) => shownTitles.push(title));
  void device.alarms;
  await device.notifications.schedule(createNotification(2, noon + 4 * minute));
  clock.step(minute);
  await vi.waitFor(() => expect(shownTitles).toEqual(["n1 1", "Alarm 1", "n2"]));
  expect(await getShownTitles()).toEqual(["n1", "Alarm", "n2"]);
});

test("follows the game's clock if the computer's clock is wrong", async () => {
  await device.end();
  let headers: Record<string, string> = {};
  let bodyTime = noon;
  let fallAsleep = (): void => undefined;
  const game = createServer((_, response) => {
    fallAsleep();
    response.sendDate = false;
    response.writeHead(200, headers).end(`{"name":"\\"server_time\\":1","server_time":${bodyTime / 1000}}`);
  });
  await new Promise<void>((done) => game.listen(0, "127.0.0.1", done));
  onTestFinished(() => {
    game.close();
    game.closeAllConnections();
  });
  const api = `http://127.0.0.1:${(game.address() as AddressInfo).port}`;
  const config = (defaultConfig: HostConfig) => ({
    ...defaultConfig,
    game: { ...defaultConfig.game, api },
    client: { ...defaultConfig.client, usesLocalGame: false },
  });
  device = await createTestPlatform({ folder, changeConfig: config });
  clock.stopAt(noon);
  await device.notifications.schedule(createNotification(1, noon + 4 * minute));
  /** Returns the clock's offset in minutes after a reply with these headers. */
  const getOffsetAfterReply = async (replyHeaders: Record<string, string>) => {
    headers = replyHeaders;
    await device.http.request({ url: `${api}/user/` });
    return clock.offsetMs / minute;
  };
  const createDateHeader = (minutes: number) => ({ date: new Date(noon + minutes * minute).toUTCString() });
  expect(await getOffsetAfterReply(createDateHeader(5))).toBe(5);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["n1"]));
  expect(await getOffsetAfterReply({ ...createDateHeader(3), age: "120" })).toBe(5);
  expect(await getOffsetAfterReply(createDateHeader(4))).toBe(4);
  // Uses the time in the body only if the header is missing.
  bodyTime = noon - 5 * minute;
  expect(await getOffsetAfterReply({})).toBe(-5);
  // A response that arrived after the computer had slept doesn't change the clock.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  fallAsleep = () => {
    vi.setSystemTime(Date.now() + 60 * minute);
    clock.step(60 * minute);
  };
  expect(await getOffsetAfterReply(createDateHeader(-5))).toBe(-5);
});

test("shows nothing too early if the computer's clock is hours ahead at the start", async () => {
  await device.notifications.schedule(createNotification(1, noon + 180 * minute));
  await device.end();
  await startHostAt(noon + 300 * minute);
  const syncClockWithGame = vi.fn(async () => clock.stopAt(noon + minute));
  getBackgroundWorkContext(device.context).syncClockWithGame = syncClockWithGame;
  expect(await getPendingIds()).toEqual([1]);
  await vi.waitFor(() => expect(syncClockWithGame).toHaveBeenCalled());
  await new Promise((done) => setTimeout(done, 20));
  expect([await getShownTitles(), await getPendingIds()]).toEqual([[], [1]]);
  clock.step(179 * minute);
  await vi.waitFor(async () =>
    expect(await device.notifications.getShownNotifications()).toMatchObject([{ id: 1, lateMs: 0 }]),
  );
  expect(syncClockWithGame).toHaveBeenCalledOnce();
});

test("refuses a time in the past, but accepts one that has only just passed", async () => {
  for (const at of [noon - minute, Number.NaN]) {
    await expect(device.notifications.schedule(createNotification(1, at))).rejects.toMatchObject({ kind: "refused" });
    await expect(device.alarms.setAlarm(createAlarm("a", at))).rejects.toMatchObject({ kind: "refused" });
  }
  await device.notifications.schedule(createNotification(2, noon - 20));
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["n2"]));
});

test("shows an alarm as a ringing notification and removes it when the alarm is cancelled", async () => {
  await device.alarms.setAlarm(createAlarm("travel", noon + minute));
  await device.alarms.setAlarm(createAlarm("loot_alarm_4_3", noon + minute));
  await device.alarms.cancelAlarm("travel");
  clock.step(minute);
  await vi.waitFor(async () => {
    expect(await device.notifications.getShownNotifications()).toMatchObject([
      { title: "Alarm", rings: { id: "loot_alarm_4_3" } },
    ]);
  });
  await device.alarms.cancelAlarm("loot_alarm_4_3");
  expect(await getShownTitles()).toEqual([]);
});

test("runs tasks by name, and a periodic one only once after several missed times", async () => {
  const runTask = vi.fn(async () => true);
  getBackgroundWorkContext(device.context).runDueTaskInHost = runTask;
  const { tasks } = device;
  await tasks.registerPeriodicTask("widgets", "refresh", 900);
  await vi.waitFor(() => expect(runTask).toHaveBeenCalledTimes(1));
  await tasks.registerPeriodicTask("widgets", "refresh", 900);
  await tasks.registerOneTimeTask("arrival", "arrive", 60, { trip: "1" });
  await tasks.registerOneTimeTask("arrival", "arrive", 120, { trip: "2" });
  await tasks.registerOneTimeTask("never", "never", 30);
  await tasks.cancelTask("never");
  clock.step(60 * minute);
  await vi.waitFor(() => expect(runTask).toHaveBeenCalledTimes(3));
  expect(runTask.mock.calls).toEqual([
    ["refresh", {}],
    ["arrive", { trip: "2" }],
    ["refresh", {}],
  ]);
  clock.step(15 * minute);
  await vi.waitFor(() => expect(runTask).toHaveBeenCalledTimes(4));
  // After the clock was set back, periodic tasks don't wait for the former time.
  clock.step(-60 * minute);
  await vi.waitFor(() => expect(runTask).toHaveBeenCalledTimes(5));
  clock.step(15 * minute);
  await vi.waitFor(() => expect(runTask).toHaveBeenCalledTimes(6));
});

/** Returns the game's response for a player with this much energy, who gets 5 every 10 minutes. */
const createStatusResponse = (current: number) =>
  BarsStatusCooldownsModel.fromJson(
    readJsonObject(
      JSON.stringify({
        server_time: clock.getEpochSeconds(),
        cooldowns: {},
        energy: { current, maximum: 150, increment: 5, interval: 600, ticktime: 600, fulltime: (150 - current) * 120 },
      }),
    ),
  );
async function signIn(apiKey: string) {
  getBackgroundWorkContext(device.context).updateDueReminder = updateDueReminder;
  await device.keyValue.set("kuvo_ownDetails", JSON.stringify({ userApiKey: apiKey, player_id: 7 }));
}
/**
 * Signs in player 7, and schedules their reminder for an event in a minute, as notification and as alarm. `msAhead`: how
 * long before the event it comes.
 */
async function scheduleReminder(apiKey: string, checkedEvent: CheckedReminderEvent, msAhead = 0) {
  await signIn(apiKey);
  const at = noon + minute;
  const reminder = { purpose: "manual", subject: 101, due: at + msAhead, player: 7, checkedEvent };
  await device.notifications.schedule({ ...createNotification(101, at, "Energy"), body: "Planned", reminder });
  await device.alarms.setAlarm({ ...createAlarm("energy", at), reminder });
}
const getPendingMinutes = async () =>
  [...(await device.notifications.getScheduledNotifications()), ...(await device.alarms.getScheduledAlarms())].map(
    ({ at }) => (at - noon) / minute,
  );

test.each<[string, CheckedReminderEvent, () => BarsStatusCooldownsModel | ApiError, number | null]>([
  ["the bar is full", { name: "energy" }, () => createStatusResponse(150), null],
  ["energy was spent elsewhere", { name: "energy" }, () => createStatusResponse(50), 1 + 200],
  ["the chosen level is reached", { name: "energy", barLevel: 100 }, () => createStatusResponse(105), null],
  ["the chosen level isn't reached", { name: "energy", barLevel: 100 }, () => createStatusResponse(50), 1 + 100],
  ["an energy drink hasn't been used up", { name: "energy" }, () => createStatusResponse(160), 1 + 30],
  ["the game refuses to answer", { name: "energy" }, () => new ApiError({ errorId: 5 }), null],
])("asks the game once before it shows reminders: %s", async (situation, checkedEvent, getResponse, movedToMinute) => {
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockImplementation(async () => getResponse());
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder(situation, checkedEvent);
  clock.step(minute);
  await vi.waitFor(async () =>
    expect([await getPendingMinutes(), await getShownTitles()]).toEqual(
      movedToMinute === null ? [[], ["Energy", "Alarm"]] : [[movedToMinute, movedToMinute], []],
    ),
  );
  expect(getStatus.mock.calls).toEqual([[situation]]);
});

test("shows no reminder of a release from hospital if the player has left it early", async () => {
  const status = { status: { state: "Okay" }, states: { hospital_timestamp: 0 }, cooldowns: {} };
  const response = BarsStatusCooldownsModel.fromJson(readJsonObject(JSON.stringify(status)));
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(response);
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("healed", { name: "hospital" }, minute);
  clock.step(minute);
  await vi.waitFor(async () => expect(await getPendingMinutes()).toEqual([]));
  await new Promise((done) => setTimeout(done, 20));
  expect(await getShownTitles()).toEqual([]);
});

const release: CheckedReminderEvent = { name: "release", from: "Hospital" };
const level3: CheckedReminderEvent = { name: "lootLevel", bossId: "4", level: 3 };
const rangersAttack: CheckedReminderEvent = { name: "rangersAttack" };
/** Time from a boss's release to loot level 3, in minutes. */
const minutesToLevel3 = 90;
/** All events are planned for two minutes after noon. The reminders come a minute earlier. */
test.each<
  [
    string,
    CheckedReminderEvent,
    { state?: string; until?: number; attackAt?: number; isAttackOngoing?: boolean; checkedAt?: number },
    number | string | null,
  ]
>([
  ["a player's release hasn't changed", release, { state: "Hospital", until: 2 }, "Planned"],
  ["a player was beaten again", release, { state: "Hospital", until: 108 }, 107],
  ["a player left hospital early", release, { state: "Okay" }, "Foe has already left hospital. Now: Okay"],
  [
    "a player left hospital while the computer slept",
    release,
    { state: "Okay", checkedAt: 15 },
    "Foe has already left hospital. Now: Okay",
  ],
  [
    "a player left hospital and is in jail",
    release,
    { state: "Jail", until: 99 },
    "Foe has already left hospital. Now: Jail",
  ],
  ["a boss hasn't been beaten", level3, { state: "Okay", until: 0 }, "Planned"],
  ["a boss was beaten again", level3, { state: "Hospital", until: 30 }, 30 + minutesToLevel3 - 1],
  ["an attack on bosses hasn't changed", rangersAttack, { attackAt: 2 }, "Order: Drizzle"],
  ["an attack on bosses was postponed", rangersAttack, { attackAt: 20 }, 19],
  ["an attack on bosses was cancelled", rangersAttack, { attackAt: undefined }, null],
  [
    "an attack on bosses has begun early",
    rangersAttack,
    { isAttackOngoing: true },
    "Already under way! Order: Drizzle",
  ],
])("tells the truth if %s", async (_, checkedEvent, currentState, expected) => {
  const { state, until = 0, attackAt, isAttackOngoing = false, checkedAt = 1 } = currentState;
  const toSeconds = (minutes: number) => (noon + minutes * minute) / 1000;
  const status = { state, until: until && toSeconds(until), description: state };
  const target = targetModelFromJson(JSON.stringify({ player_id: 101, name: "Foe", status }));
  const getTarget = vi.spyOn(ApiCallsV1, "getTarget").mockResolvedValue(target);
  onTestFinished(() => getTarget.mockRestore());
  const databaseValues: Record<string, unknown> = {
    "loot/npcs": "4",
    "loot/hospital": { 4: toSeconds(2 - minutesToLevel3) },
  };
  device.cloud.readRealtimeValue = async (path) => databaseValues[path] ?? null;
  const time = { clear: attackAt ? toSeconds(attackAt) : 0, attack: isAttackOngoing };
  const schedule = { time, npcs: { 4: { name: "Drizzle", clear: true } }, order: [4] };
  device.http.request = async () => ({
    status: 200,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: new TextEncoder().encode(JSON.stringify(schedule)),
  });
  await scheduleReminder("key", checkedEvent, minute);
  clock.step(checkedAt * minute);
  const getShownBodies = async () => (await device.notifications.getShownNotifications()).map(({ body }) => body);
  await vi.waitFor(async () =>
    expect([await getPendingMinutes(), await getShownBodies()]).toEqual([
      typeof expected === "number" ? [expected, expected] : [],
      typeof expected === "string" ? [expected, "Lands soon"] : [],
    ]),
  );
});

test("asks some seconds before a reminder is due, so that it comes in time, and again after a restart", async () => {
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockReturnValue(new Promise(() => undefined));
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("before restart", { name: "energy" });
  clock.step(minute - 9000);
  await vi.waitFor(() => expect(getStatus).toHaveBeenCalledOnce());
  await device.end();
  await startHostAt(noon + minute - 8000);
  getStatus.mockImplementation(async () => createStatusResponse(150));
  await signIn("after restart");
  expect(await getPendingMinutes()).toEqual([1, 1]);
  await vi.waitFor(() => expect(getStatus).toHaveBeenCalledTimes(2));
  await new Promise((done) => setTimeout(done, 20));
  expect([await getPendingMinutes(), await getShownTitles()]).toEqual([[1, 1], []]);
  clock.step(8000);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["Energy", "Alarm"]));
  expect(getStatus).toHaveBeenCalledTimes(2);
});

test("moves or shows a reminder although the schedule can't be written", async () => {
  let energy = 50;
  const getStatus = vi
    .spyOn(ApiCallsV1, "getBarsAndPlayerStatus")
    .mockImplementation(async () => createStatusResponse(energy));
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("disk", { name: "energy" });
  // A folder in place of the file to which the schedule is written first.
  mkdirSync(join(folder, "host", "schedule.json.being-written"));
  clock.step(minute);
  await vi.waitFor(async () => expect(await getPendingMinutes()).toEqual([201, 201]));
  energy = 150;
  clock.step(200 * minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["Energy", "Alarm"]));
});

test("leaves other notifications, and the user's changes, alone while the game is answering", async () => {
  const response = Promise.withResolvers<BarsStatusCooldownsModel>();
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockReturnValue(response.promise);
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("slow", { name: "energy" });
  await device.notifications.schedule(createNotification(1, noon + minute, "chain"));
  clock.step(minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["chain"]));
  await device.alarms.cancelAlarm("energy");
  await device.notifications.schedule(createNotification(101, noon + 9 * minute, "new plan"));
  response.resolve(createStatusResponse(50));
  await new Promise((done) => setTimeout(done, 20));
  expect([await getPendingMinutes(), await getShownTitles()]).toEqual([[9], ["chain"]]);
});

test("shows a reminder as not confirmed, without a request, if another player has signed in", async () => {
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus");
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("key", { name: "energy" });
  await device.keyValue.set("kuvo_ownDetails", JSON.stringify({ userApiKey: "other key", player_id: 8 }));
  clock.step(minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["Energy", "Alarm"]));
  const [{ body } = {}] = await device.notifications.getShownNotifications();
  expect(body).toBe("Planned (not confirmed)");
  expect(getStatus).not.toHaveBeenCalled();
});
