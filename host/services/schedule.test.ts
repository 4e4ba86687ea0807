import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { BarsStatusCooldownsModel } from "../../src/models/chaining/bars_status_cooldowns_model.ts";
import type { Alarm, CheckedReminderEvent, ScheduledNotification } from "../../src/platform/notifications.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject } from "../../src/utils/exact_json.ts";
import type { HostConfig } from "../host_config.ts";
import { findPostponedReminder } from "../postponed_reminders.ts";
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
/**
 * Signs in player 7, and schedules their reminder for an event in a minute, as notification and as alarm. `msAhead`: how
 * long before the event it comes.
 */
async function scheduleReminder(apiKey: string, checkedEvent: CheckedReminderEvent, msAhead = 0) {
  getBackgroundWorkContext(device.context).findPostponedReminder = findPostponedReminder;
  await device.keyValue.set("kuvo_ownDetails", JSON.stringify({ userApiKey: apiKey, player_id: 7 }));
  const at = noon + minute;
  const reminder = { purpose: "manual", subject: 101, due: at + msAhead, player: 7, checkedEvent };
  await device.notifications.schedule({ ...createNotification(101, at, "Energy"), reminder });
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

test("shows a reminder without a request if another player has signed in", async () => {
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus");
  onTestFinished(() => getStatus.mockRestore());
  await scheduleReminder("key", { name: "energy" });
  await device.keyValue.set("kuvo_ownDetails", JSON.stringify({ userApiKey: "other key", player_id: 8 }));
  clock.step(minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["Energy", "Alarm"]));
  expect(getStatus).not.toHaveBeenCalled();
});
