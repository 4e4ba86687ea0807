import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { find, provide } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import type { Alarm, NotificationChannel, ShownNotification } from "../../platform/notifications.ts";
import { drainFcmInbox } from "../../services/background_push.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { Navigation } from "../navigation.ts";
import { showNewNotification } from "./alert_signals.ts";
import { NotificationTray } from "./notification_tray.ts";
import { PushReceiver } from "./push_receiver.ts";
import { RingingAlarms } from "./ringing_alarms.ts";
import { startNotificationsAndAlarms } from "./start_notifications.ts";

const startTime = Date.UTC(2026, 0, 5, 12);
const device = {
  canShow: false,
  isClientHidden: false,
  availabilityStream: { value: { is: "ask" } },
  ...{
    setHostPushService: vi.fn(),
    show: vi.fn(),
    close: vi.fn(),
    closeAllExceptOngoing: vi.fn(),
    closeAllNotMatching: vi.fn(),
    setTapHandler: vi.fn(),
  },
  hasPendingTap: vi.fn(async () => false),
};
let platform: TestPlatform;

beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(startTime);
  Object.assign(device, { canShow: false, isClientHidden: false });
  vi.clearAllMocks();
  provide("Navigation", () => new Navigation());
  provide("DeviceNotifications", () => device as unknown as DeviceNotifications);
  provide("NotificationTray", () => new NotificationTray());
  provide("RingingAlarms", () => new RingingAlarms());
});
afterEach(async () => {
  await platform.end();
  clock.reset();
});

const createAlertPush = (body: string, title = "Energy") => ({
  data: { channelId: "Alerts energy medium", title, body },
});
const getShownBodies = async () =>
  (await platform.notifications.getShownNotifications()).map(({ id, body }) => `${id} ${body}`);

test("spreads out alerts that arrive together in the visible app only, and drops repeats", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const toasts = recordToasts(({ title, text }) => `${title?.trim()}: ${text}`);
  startNotificationsAndAlarms(device as unknown as DeviceNotifications);
  const pushReceiver = new PushReceiver();
  await pushReceiver.handlePush(createAlertPush("one"));
  clock.step(1500);
  await pushReceiver.handlePush(createAlertPush("one"));
  await pushReceiver.handlePush(createAlertPush("two"));
  await pushReceiver.handlePush(createAlertPush("two", "Nerve"));
  await pushReceiver.handlePush({ data: { "google.c.a.c_id": "7" }, notification: { title: "T", body: "three" } });
  expect(await getShownBodies()).toEqual(["901 one", "902 two", "903 two", "904 three"]);
  // The user has opened this alert on another device.
  await platform.notifications.removeOpened("alert", 903);
  const takeNextToasts = async () => {
    clock.step(8000);
    await vi.advanceTimersByTimeAsync(8000);
    return toasts.splice(0);
  };
  expect(toasts.splice(0)).toEqual(["Energy: one"]);
  expect([await takeNextToasts(), await takeNextToasts(), await takeNextToasts()]).toEqual([
    ["Energy: two"],
    [],
    ["T: three"],
  ]);
  await pushReceiver.handlePush(createAlertPush("one"));
  expect(toasts).toEqual(["Energy: one"]);
});

test("shows pushes that arrive together at once while the app is hidden", async () => {
  device.isClientHidden = true;
  const pushReceiver = new PushReceiver();
  for (const body of ["one", "two", "two", "three"]) await pushReceiver.handlePush(createAlertPush(body));
  await vi.waitFor(async () => expect(await getShownBodies()).toEqual(["901 one", "902 two", "903 three"]));
});

test("shows two test notifications in a row without delay", async () => {
  const pushReceiver = new PushReceiver();
  const push = { data: { channelId: "Alerts test medium", title: "Test notification", body: "Here" } };
  await pushReceiver.handlePush(push);
  await pushReceiver.handlePush(push);
  await vi.waitFor(async () => expect(await getShownBodies()).toEqual(["901 Here", "902 Here"]));
});

test("keeps stock alerts for the user's return if they arrive while the app is hidden", async () => {
  const pushReceiver = new PushReceiver();
  const createStockPush = (body: string) => ({ data: { channelId: "Alerts stocks" }, notification: { body } });
  await pushReceiver.handlePush(createStockPush("AAA rose"));
  device.isClientHidden = true;
  await pushReceiver.handlePush(createStockPush("BBB fell"));
  await pushReceiver.handlePush(createAlertPush("Full"));
  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("BBB fell");
});

test("gives two alerts that arrive right after loading different ids", async () => {
  const pushReceiver = new PushReceiver();
  await Promise.all([pushReceiver.handlePush(createAlertPush("one")), pushReceiver.handlePush(createAlertPush("two"))]);
  await vi.waitFor(async () => expect(await getShownBodies()).toEqual(["901 one", "902 two"]));
});

test("ignores a push that the host has already shown while the client slept", async () => {
  new PushReceiver().startReceiving();
  const sendPush = (until: number) =>
    platform.callClientRequestHandler("handlePush", [createAlertPush("Full"), until], 0, false);
  expect([await sendPush(startTime), await sendPush(startTime + 5000)]).toEqual([false, true]);
  await vi.waitFor(async () => expect(await getShownBodies()).toEqual(["901 Full"]));
});

test("lets the user reply after a tap on a notification that takes a reply, and keeps the notification", async () => {
  startNotificationsAndAlarms(device as unknown as DeviceNotifications);
  const openReply = vi.fn(async () => undefined);
  registerMock("ChatReplies", { openReply });
  const [tapNotification] = device.setTapHandler.mock.lastCall as [
    DeviceNotifications["setTapHandler"] extends (answer: infer A) => void ? A : never,
  ];
  const actions = [{ id: "reply", title: "Reply", inputLabel: "Your words" }];
  const message = { title: "Ann", body: "Hi", payload: '{"channelUrl":"faction-1"}', actions };
  await platform.notifications.show({ ...createNotification(), ...message, id: 1 });
  await platform.notifications.show({ ...createNotification(), id: 2 });
  for (const id of [2, 1]) await tapNotification({ purpose: "alert", id });
  expect(openReply.mock.calls).toEqual([["faction-1", { notificationId: 1, title: "Ann", body: "Hi" }]]);
  expect(await platform.notifications.getShownNotifications()).toMatchObject([{ id: 1 }]);
});

test("continues notification ids after a reload, and starts again after 990", async () => {
  const showNotification = (id: number) =>
    platform.notifications.show({
      purpose: "alert",
      id,
      title: "",
      body: "old",
      channel: { id: "c", name: "", description: "" },
    });
  await showNotification(989);
  const pushReceiver = new PushReceiver();
  for (const body of ["a", "b", "c"]) {
    await pushReceiver.handlePush(createAlertPush(body));
    clock.step(5000);
  }
  await vi.waitFor(async () => expect(await getShownBodies()).toEqual(["989 old", "990 a", "900 b", "901 c"]));
});

const createChannel = (more: Partial<NotificationChannel> = {}): NotificationChannel => ({
  id: "c",
  name: "c",
  description: "",
  sound: "alerts/car_start.wav",
  vibration: [0, 400],
  ...more,
});
const createNotification = (more: Partial<NotificationChannel> = {}): ShownNotification => ({
  purpose: "alert",
  id: 1,
  title: "T",
  body: "",
  channel: createChannel(more),
  shownAt: startTime,
  lateMs: 0,
});

test.each([
  ["as its channel says", {}, {}, true, ["alerts/car_start.wav"], [[0, 400]], undefined],
  ["without sound", { sound: false }, {}, true, [], [[0, 400]], undefined],
  ["without vibration", { vibration: [0] }, {}, true, ["alerts/car_start.wav"], [], undefined],
  ["quietly", { importance: "low" }, { canShow: true }, true, [], [], true],
  ["with a silent notification of the device", {}, { canShow: true }, true, ["alerts/car_start.wav"], [[0, 400]], true],
  ["by the device while the page is hidden", {}, { canShow: true, isClientHidden: true }, true, [], [], false],
  ["by the device before the first tap", {}, { canShow: true }, false, [], [], false],
] as const)(
  "signals an alert %s",
  (_, channelOptions, deviceState, canPlaySound, playedSounds, vibrations, isDeviceSilent) => {
    Object.assign(device, deviceState);
    platform.clientDevice.canPlaySound = () => canPlaySound;
    showNewNotification(createNotification(channelOptions as Partial<NotificationChannel>));
    expect(platform.deviceCalls).toMatchObject({ playedSounds, vibrationPatterns: vibrations });
    expect(device.show.mock.calls.map(([, isSilent]) => isSilent)).toEqual(
      isDeviceSilent === undefined ? [] : [isDeviceSilent],
    );
  },
);

test("explains once that the browser blocks sound, until a tap allows it", () => {
  const closedToasts: unknown[] = [];
  const toasts = recordToasts(
    ({ action }) => {
      action?.run();
      return action?.text;
    },
    (text) => closedToasts.push(text),
  );
  platform.clientDevice.canPlaySound = () => false;
  showNewNotification(createNotification());
  showNewNotification(createNotification());
  expect(toasts.filter((text) => text)).toEqual(["Tap for sound"]);
  expect(platform.deviceCalls.playedSounds).toEqual(["alerts/car_start.wav"]);
  platform.clientDevice.canPlaySound = () => true;
  clock.step(1000);
  taskTicker.runDueTasks();
  expect(closedToasts).toEqual(["Tap for sound"]);
});

test("shows a toast for a notification that the device doesn't show, and opens its page after a tap", async () => {
  const toasts = recordToasts((toast) => toast);
  startNotificationsAndAlarms(device as unknown as DeviceNotifications);
  const responses: unknown[] = [];
  platform.on("notification.response", ({ payload }) => responses.push(payload));
  const showNotification = (more = {}) =>
    platform.notifications.show({ purpose: "alert", id: 1, title: "T", body: "B", channel: createChannel(), ...more });
  await showNotification({ ongoing: true });
  await setAlarm("energy");
  await vi.waitFor(() => expect(find("RingingAlarms")!.ringingAlarms).toHaveLength(1));
  device.canShow = true;
  await showNotification();
  device.canShow = false;
  expect(toasts).toEqual([]);
  await showNotification({ payload: "energy" });
  expect(toasts).toMatchObject([{ title: "T\n", text: "B" }]);
  toasts[0]!.action!.run();
  await vi.waitFor(() => expect(responses).toEqual(["energy"]));
});

test("leaves the screen free while many messages arrive one after the other", () => {
  const shownTexts = new Set<string>();
  recordToasts(
    ({ text }) => {
      shownTexts.add(text);
      return text;
    },
    (text) => shownTexts.delete(text),
  );
  for (let id = 1; id <= 9; id++) showNewNotification({ ...createNotification(), id, body: `Line ${id}` });
  expect([...shownTexts]).toEqual(["Line 7", "Line 8", "Line 9"]);
});

test("signals all notifications that arrived during a sleep by one toast and one sound", async () => {
  const toasts = recordToasts(({ text, action }) => [text, action?.text]);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const wakeUpWith = async (...notifications: ShownNotification[]) => {
    const { playedSounds } = platform.deviceCalls;
    playedSounds.length = 0;
    for (const notification of notifications) showNewNotification(notification);
    await vi.advanceTimersByTimeAsync(1000);
    return [toasts.splice(0), playedSounds.length];
  };
  const nightAlerts = Array.from({ length: 32 }, (_, id) => ({
    ...createNotification(),
    id,
    body: `Alert ${id}`,
    payload: "energy",
    shownAt: startTime - (32 - id) * 900_000,
  }));
  expect(await wakeUpWith(...nightAlerts)).toEqual([[["32 notifications have arrived", "Show"]], 1]);
  expect(await wakeUpWith(nightAlerts[0]!)).toEqual([[["Alert 0", "Open"]], 1]);
  // Shows no toast for an alarm that still rings, because it has a dialog.
  const rings: Alarm = { id: "energy", kind: "alarm", at: startTime, message: "", vibrate: false, silent: false };
  const lateAlarm = { ...createNotification(), purpose: "alarm energy", shownAt: startTime - 60_000, rings };
  expect(await wakeUpWith(lateAlarm, nightAlerts[0]!)).toEqual([[["Alert 0", "Open"]], 1]);
});

test("removes only seen notifications when the user returns to the app", async () => {
  const showNotification = (id: number, ongoing = false) =>
    platform.notifications.show({ purpose: "alert", id, title: "", body: "", channel: createChannel(), ongoing });
  await showNotification(1);
  await showNotification(2, true);
  const tray = new NotificationTray();
  await tray.start();
  expect(tray.unseenCount).toBe(2);
  for (const notification of tray.notifications) await tray.markAsSeen(notification);
  await showNotification(3);
  const reloadedTray = new NotificationTray();
  await reloadedTray.start();
  expect(reloadedTray.unseenCount).toBe(1);
  // Simulates a return to the app by tapping a device notification whose page isn't open yet.
  device.hasPendingTap.mockResolvedValueOnce(true);
  await reloadedTray.dismissSeenAndDeviceNotifications();
  expect(reloadedTray.notifications).toHaveLength(3);
  await reloadedTray.dismissSeenAndDeviceNotifications();
  expect(reloadedTray.notifications.map(({ id }) => id)).toEqual([3, 2]);
  expect(device.closeAllExceptOngoing).toHaveBeenCalled();
});

test("keeps as many notifications as the host", async () => {
  const tray = new NotificationTray();
  await tray.start();
  await Promise.all(
    Array.from({ length: 102 }, (_, id) => platform.notifications.show({ ...createNotification(), id })),
  );
  const hostNotificationIds = (await platform.notifications.getShownNotifications()).map(({ id }) => id);
  expect(tray.notifications.map(({ id }) => id)).toEqual(hostNotificationIds.reverse());
});

test("keeps an alert that arrives while the user dismisses all others", async () => {
  const showNotification = (id: number) =>
    platform.notifications.show({ purpose: "alert", id, title: "", body: "", channel: createChannel() });
  const tray = new NotificationTray();
  await tray.start();
  await showNotification(1);
  clock.step(100);
  const { cancelShownExceptOngoing } = platform.notifications;
  platform.notifications.cancelShownExceptOngoing = async (until) => {
    await showNotification(2);
    await cancelShownExceptOngoing.call(platform.notifications, until);
  };
  await tray.dismissAll();
  expect(tray.notifications.map(({ id }) => id)).toEqual([2]);
  expect(await getShownBodies()).toHaveLength(1);
});

const setAlarm = (id: string, more: Partial<Alarm> = {}) =>
  platform.alarms.setAlarm({ id, kind: "alarm", at: clock.now(), message: id, vibrate: true, silent: false, ...more });
const countSoundsInTwoSeconds = () => {
  platform.deviceCalls.playedSounds.length = 0;
  clock.step(2000);
  taskTicker.runDueTasks();
  return platform.deviceCalls.playedSounds.length;
};

test("rings alarms until they are stopped or their notification is gone", async () => {
  startNotificationsAndAlarms(device as unknown as DeviceNotifications);
  const alarms = find("RingingAlarms")!;
  await setAlarm("energy");
  await setAlarm("travel", { silent: true });
  await vi.waitFor(() => expect(alarms.ringingAlarms).toHaveLength(2));
  expect(await platform.notifications.getShownNotifications()).toHaveLength(2);
  expect(find("Navigation")!.dialogs).toHaveLength(1);
  expect(countSoundsInTwoSeconds()).toBe(1);
  await platform.notifications.dismissIfDismissible("alarm energy", 0);
  expect(alarms.ringingAlarms.map(({ id }) => id)).toEqual(["travel"]);
  expect(countSoundsInTwoSeconds()).toBe(0);
  await setAlarm("energy");
  await vi.waitFor(() => expect(alarms.ringingAlarms).toHaveLength(2));
  expect(countSoundsInTwoSeconds()).toBe(1);
  alarms.stopAllAlarms();
  expect(countSoundsInTwoSeconds()).toBe(0);
  await vi.waitFor(async () => expect(await platform.notifications.getShownNotifications()).toEqual([]));
});

test("rings an alarm that came due during a reload, unless that was long ago", async () => {
  await setAlarm("energy");
  await vi.waitFor(async () => expect(await platform.notifications.getShownNotifications()).toHaveLength(1));
  const alarms = find("RingingAlarms")!;
  alarms.listenForAlarms();
  await vi.waitFor(() => expect(alarms.ringingAlarms.map(({ id }) => id)).toEqual(["energy"]));
  expect(countSoundsInTwoSeconds()).toBe(1);
  alarms.stopAllAlarms();
  // Simulates an alarm that came due while the host was down. Hours later, such an alarm is only a notification.
  await setAlarm("late", { at: clock.now() + 1000 });
  clock.step(3_600_000);
  await vi.waitFor(async () =>
    expect(await platform.notifications.getShownNotifications()).toMatchObject([{ rings: { id: "late" } }]),
  );
  expect(alarms.ringingAlarms).toEqual([]);
});

test("rings in the next client what the user hasn't dismissed since", async () => {
  startNotificationsAndAlarms(device as unknown as DeviceNotifications);
  await setAlarm("energy");
  await setAlarm("travel");
  await vi.waitFor(() => expect(find("RingingAlarms")!.ringingAlarms).toHaveLength(2));
  // Ends the work of the first client, as when another one becomes active.
  taskTicker.removeAllCallbacks();
  await platform.notifications.dismissIfDismissible("alarm travel", 0);
  const nextAlarms = new RingingAlarms();
  nextAlarms.listenForAlarms();
  await vi.waitFor(() => expect(nextAlarms.ringingAlarms.map(({ id }) => id)).toEqual(["energy"]));
  expect(countSoundsInTwoSeconds()).toBe(1);
  clock.step(3_600_000);
  const alarmsAfterAnHour = new RingingAlarms();
  alarmsAfterAnHour.listenForAlarms();
  await platform.notifications.getShownNotifications();
  expect(alarmsAfterAnHour.ringingAlarms).toEqual([]);
  nextAlarms.stopAllAlarms();
});
