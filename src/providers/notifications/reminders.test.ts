/*
 * Runs reminders from the tap to the host and back on a test platform, with a stopped clock and
 * recorded toasts. Before each test, player 123 is due for release in 30 minutes. A test then
 * changes `releaseTimes`, swaps a platform method or registers a `HostConnection` mock to create
 * its situation, and compares the host's scheduled notifications with what `reminders` and the
 * toasts say. Tests of the browser's queue stub the local storage first and start
 * `sendQueuedRemindersOnConnect` to play the next connect.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import type { ConnectionState } from "../../platform/host_connection.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { getChannel } from "../../services/notification_channels.ts";
import { cancelAllExceptRemindersSetByPlayer } from "../../services/notifications_of_other_players.ts";
import { registerMock } from "../../testing.ts";
import { stopWaitingForHostResponses } from "../../utils/client_leave.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts, stubLocalStorage } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { sendQueuedRemindersOnConnect } from "./reminder_queue.ts";
import { RemindersForEventKind } from "./reminders.ts";

const minuteMs = 60_000;
let platform: TestPlatform;
let startTime: number;
let toasts: string[];
/** Times at which players leave hospital, in epoch milliseconds, by player id. */
let releaseTimes: Map<number, number | null>;
let reminders: RemindersForEventKind;

beforeEach(async () => {
  platform = await createTestPlatform();
  startTime = Date.UTC(2026, 0, 5, 12);
  // With the clock standing still, differences to `startTime` are exact minutes, which
  // `getPendingReminders` relies on.
  clock.stopAt(startTime);
  toasts = recordToasts(({ text }) => text);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerMock("UserController", { playerId: 7 });
  releaseTimes = new Map([[123, startTime + 30 * minuteMs]]);
  reminders = new RemindersForEventKind({
    purpose: "release",
    // The map gives three answers: a time, null when the event is over, and undefined when the
    // player has no entry. Null cancels a reminder, while undefined must leave it alone.
    getEventTime: (player) => releaseTimes.get(player),
    getContent: (player) => ({
      eventName: `Release of ${player}`,
      discreetName: "W",
      title: "WAR",
      body: `${player} leaves hospital`,
      payload: `war:${player}`,
      checkedEvent: null,
      createChannel: (vibration) => getChannel("Manual war", vibration),
      icon: "notification_hospital",
      color: 0,
    }),
  });
});
afterEach(async () => {
  await platform.end();
  clock.reset();
});

/**
 * Writes the due time as minutes after `startTime`, so a moved reminder shows in the number: one
 * at `startTime` + 1,200,000 ms becomes "123 in 20: …".
 */
const getPendingReminders = async () =>
  (await platform.notifications.getScheduledNotifications()).map(
    ({ id, at, body }) => `${id} in ${(at - startTime) / minuteMs}: ${body}`,
  );

test("moves a reminder with its event, keeps it while the time is unknown, and cancels it when the event is over", async () => {
  await reminders.toggleReminder(123);
  expect([reminders.isReminderSet(123), reminders.isReminderSet(124), await getPendingReminders()]).toEqual([
    true,
    false,
    ["123 in 30: 123 leaves hospital"],
  ]);
  releaseTimes.set(123, startTime + 20 * minuteMs);
  await reminders.syncWithEvents();
  expect(await getPendingReminders()).toEqual(["123 in 20: 123 leaves hospital"]);
  // Simulates a newly started client, which doesn't know the release time yet and must keep the reminder.
  releaseTimes.delete(123);
  await reminders.syncWithEvents();
  expect(reminders.isReminderSet(123)).toBe(true);
  releaseTimes.set(123, null);
  await reminders.syncWithEvents();
  expect([reminders.isReminderSet(123), await getPendingReminders()]).toEqual([false, []]);
});

test("doesn't show a delivered reminder as set", async () => {
  releaseTimes.set(124, startTime + 60 * minuteMs);
  await reminders.toggleReminder(123);
  await reminders.toggleReminder(124);
  // Waits for the toasts, which load the reminders once more.
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
  // Passes the release of 123 at minute 30, but not that of 124 at minute 60.
  clock.step(31 * minuteMs);
  await vi.waitFor(() => expect([123, 124].map((player) => reminders.isReminderSet(player))).toEqual([false, true]));
});

test("sends a tapped reminder when the client closes while the host is still busy with another request", async () => {
  const { getScheduledNotifications } = platform.notifications;
  // Never settles, so the sync below stays busy with its request when the tap comes.
  platform.notifications.getScheduledNotifications = () => new Promise<never>(() => undefined);
  void reminders.syncWithEvents();
  void reminders.toggleReminder(123);
  await Promise.resolve();
  stopWaitingForHostResponses();
  // The replaced method would never answer, so this asks the original one, which needs `call` to
  // get its `this` back.
  await vi.waitFor(async () => expect(await getScheduledNotifications.call(platform.notifications)).toHaveLength(1));
});

test("ignores a second tap that comes before the first one has taken effect", async () => {
  // Both taps start before either has finished. If the second one counted, it would cancel the
  // reminder again and the result would be false and 0.
  await Promise.all([reminders.toggleReminder(123), reminders.toggleReminder(123)]);
  expect([reminders.isReminderSet(123), (await getPendingReminders()).length]).toEqual([true, 1]);
  await Promise.all([reminders.toggleReminder(123), reminders.toggleReminder(123)]);
  expect([reminders.isReminderSet(123), await getPendingReminders()]).toEqual([false, []]);
});

test.each([
  [
    "doesn't respond",
    () => new Promise<never>(() => undefined),
    /^Release of 123 notification not changed: your computer/,
  ],
  ["is full", () => Promise.reject(new PlatformError("other", "no room left")), /not changed: no room left$/],
])("says that no reminder was set when the computer %s", async (_, getPending, expectedToast) => {
  const { getScheduledNotifications } = platform.notifications;
  platform.notifications.getScheduledNotifications = getPending;
  // Fakes only the timeouts, so that the wait for the host runs out without five real seconds
  // passing. They become real again before the tap is awaited.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const tap = reminders.toggleReminder(123);
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await tap;
  // `getPendingReminders` calls this same method, so it has to work again before the check.
  platform.notifications.getScheduledNotifications = getScheduledNotifications;
  expect([toasts, await getPendingReminders()]).toEqual([[expect.stringMatching(expectedToast)], []]);
});

// Each row gives what happens while offline, how many reminders the host holds after the connect,
// and the last toast. In the row for another player nothing new is told, so the last toast is
// still the one from the tap.
test.each([
  ["reaches the computer after a reload", () => undefined, 1, /notification set for/],
  ["can be cancelled again", () => reminders.toggleReminder(123), 0, /notification cancelled!$/],
  ["isn't set if its time is over", () => clock.stopAt(startTime + 31 * minuteMs), 0, /not set: it was due at/],
  [
    "isn't sent for another player",
    () => void registerMock("UserController", { playerId: 8 }),
    0,
    /once your computer answers$/,
  ],
])("a reminder that is tapped while the connection is lost %s", async (_, actWhileOffline, count, expectedToast) => {
  stubLocalStorage();
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("lost") });
  await reminders.toggleReminder(123);
  expect([reminders.isReminderSet(123), toasts, await getPendingReminders()]).toEqual([
    true,
    ["Release of 123 notification will be set once your computer answers"],
    [],
  ]);
  await actWhileOffline();
  // Starts as "connecting" because the listener also gets the current value. The queue is thus
  // sent at the change to "open".
  const state = new ValueStream<ConnectionState>("connecting");
  registerMock("HostConnection", { stateStream: state });
  sendQueuedRemindersOnConnect();
  state.set("open");
  await vi.waitFor(() => expect(toasts.at(-1)).toMatch(expectedToast));
  expect(await getPendingReminders()).toHaveLength(count);
});

test("tells the outcome once if the connection was lost before the response", async () => {
  const storedTexts = stubLocalStorage();
  const state = new ValueStream<ConnectionState>("open");
  registerMock("HostConnection", { stateStream: state });
  sendQueuedRemindersOnConnect();
  // The connection repeats unanswered calls by itself.
  const reconnect = Promise.withResolvers<void>();
  const schedule = platform.notifications.schedule.bind(platform.notifications);
  // Holds back the call of the tap and the one after the reconnect alike, so both get their
  // response on the second connection.
  platform.notifications.schedule = (reminder) => reconnect.promise.then(() => schedule(reminder));
  const tap = reminders.toggleReminder(123);
  // "WAR" is the reminder's title, so its presence in the storage shows that the change is queued.
  await vi.waitFor(() => expect([...storedTexts.values()].join()).toContain("WAR"));
  state.set("lost");
  // Raises the connection number. The tap's call then finds that its own number is outdated and
  // ends without a toast, leaving the outcome to the call made by this connect.
  state.set("open");
  reconnect.resolve();
  await tap;
  await vi.waitFor(() => expect(toasts).not.toEqual([]));
  // Leaves time for a second toast, which would make the next check fail.
  await new Promise((done) => setTimeout(done, 50));
  expect(toasts).toEqual([expect.stringMatching(/notification set for/)]);
  expect(await getPendingReminders()).toEqual(["123 in 30: 123 leaves hospital"]);
});

const neverRespond = () => new Promise<never>(() => undefined);
const connectionState = new ValueStream<ConnectionState>("open");
function loseAppToOtherDevice() {
  // The state changes before the call fails, so the error is handled when the app is already
  // elsewhere, and the change stays queued instead of being reported as failed.
  connectionState.set("elsewhere");
  return Promise.reject(new PlatformError("gone", "This page no longer has the app"));
}

test.each([
  ["the connection was dead without notice", { getScheduledNotifications: neverRespond, schedule: neverRespond }],
  ["another device got the app before the reminders were loaded", { getScheduledNotifications: loseAppToOtherDevice }],
  ["another device got the app before the reminder was set", { schedule: loseAppToOtherDevice }],
])("sends a reminder after the next start if %s", async (_, brokenMethods) => {
  const storedTexts = stubLocalStorage();
  registerMock("HostConnection", { stateStream: connectionState });
  // The rows share this stream, and `loseAppToOtherDevice` leaves it at "elsewhere".
  connectionState.set("open");
  const { getScheduledNotifications, schedule } = platform.notifications;
  Object.assign(platform.notifications, brokenMethods);
  void reminders.toggleReminder(123);
  await Promise.resolve();
  stopWaitingForHostResponses();
  await vi.waitFor(() => expect([...storedTexts.values()].join()).toContain("WAR"));
  expect(toasts.filter((text) => text.includes("not changed"))).toEqual([]);
  Object.assign(platform.notifications, { getScheduledNotifications, schedule });
  expect(await getPendingReminders()).toEqual([]);
  // Stands for the next start. The stream is open from the beginning, so the queue is sent as soon
  // as listening starts.
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("open") });
  sendQueuedRemindersOnConnect();
  await vi.waitFor(async () => expect(await getPendingReminders()).toHaveLength(1));
});

test("doesn't claim that a reminder wasn't set if the app was closed before the response", async () => {
  stubLocalStorage();
  const schedule = platform.notifications.schedule.bind(platform.notifications);
  // The host does store the reminder, but the client never learns of it.
  platform.notifications.schedule = (reminder) => schedule(reminder).then(neverRespond);
  void reminders.toggleReminder(123);
  await vi.waitFor(async () => expect(await getPendingReminders()).toHaveLength(1));
  // One minute after the due time, so the reminder isn't sent again. As it was marked as sent
  // before, the toast says "may not have been set" instead of "not set".
  clock.stopAt(startTime + 31 * minuteMs);
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("open") });
  sendQueuedRemindersOnConnect();
  await vi.waitFor(() => expect(toasts).toEqual([expect.stringMatching(/may not have been set: it was due at/)]));
});

test("hides a player's reminders and notifications from the next player", async () => {
  await reminders.toggleReminder(123);
  await cancelAllExceptRemindersSetByPlayer(7);
  // The reminder survives the cleanup for player 7, who set it. The same call for player 8 below
  // removes it, together with the alert shown.
  expect(await getPendingReminders()).toHaveLength(1);
  registerMock("UserController", { playerId: 8 });
  await reminders.loadReminders();
  expect(reminders.isReminderSet(123)).toBe(false);
  const channel = getChannel("Alerts messages", { name: "short", pattern: [] });
  await platform.notifications.show({ purpose: "alert", id: 901, title: "Message", body: "For player 7", channel });
  await cancelAllExceptRemindersSetByPlayer(8);
  expect([await getPendingReminders(), await platform.notifications.getShownNotifications()]).toEqual([[], []]);
});
