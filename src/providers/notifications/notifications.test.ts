import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { find, provide } from "../../config/registry.ts";
import type { DeviceNotices } from "../../platform/device_notices.ts";
import type { Alarm, Channel, ShownNotification } from "../../platform/notifications.ts";
import type { LinkState } from "../../platform/page_link.ts";
import { standIn } from "../../testing.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { hearToasts } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { Navigation } from "../navigation.ts";
import { signal } from "./alert_signals.ts";
import { NotificationTray } from "./notification_tray.ts";
import { PushIntake } from "./push_intake.ts";
import { RingingAlarms } from "./ringing_alarms.ts";
import { listenForAlerts } from "./start_notifications.ts";

const start = Date.UTC(2026, 0, 5, 12);
const device = {
  isOn: false,
  pageIsHidden: false,
  state: { value: { is: "ask" } },
  ...{ connect: vi.fn(), show: vi.fn(), close: vi.fn(), closeAll: vi.fn(), closeUnless: vi.fn(), onTap: vi.fn() },
  isTapped: vi.fn(async () => false),
};
let platform: TestPlatform;

beforeEach(async () => {
  platform = await testPlatform();
  clock.stopAt(start);
  Object.assign(device, { isOn: false, pageIsHidden: false });
  vi.clearAllMocks();
  provide("Navigation", () => new Navigation());
  provide("DeviceNotices", () => device as unknown as DeviceNotices);
  provide("NotificationTray", () => new NotificationTray());
  provide("RingingAlarms", () => new RingingAlarms());
});
afterEach(async () => {
  await platform.end();
  clock.reset();
});

const alert = (body: string, title = "Energy") => ({ data: { channelId: "Alerts energy medium", title, body } });
const bodies = async () => (await platform.notifications.shown()).map(({ id, body }) => `${id} ${body}`);

test("pushes close together are spread out, repeats dropped, and nothing waits in the page", async () => {
  const intake = new PushIntake();
  await intake.take(alert("one"));
  await vi.waitFor(async () => expect(await bodies()).toEqual(["901 one"]));
  clock.step(1500);
  await intake.take(alert("one"));
  await intake.take(alert("two"));
  await intake.take(alert("two", "Nerve"));
  await intake.take({ data: { "google.c.a.c_id": "7" }, notification: { title: "T", body: "three" } });
  const waiting = (await platform.notifications.pending()).map(({ id, body, at }) => [id, body, at - clock.now()]);
  expect(waiting).toEqual([
    [902, "two", 8000],
    [903, "two", 16_000],
    [904, "three", 24_000],
  ]);
  clock.step(2000);
  await intake.take(alert("one"));
  await vi.waitFor(async () => expect(await bodies()).toEqual(["901 one", "905 one"]));
});

test("a player who tests their alerts twice sees both tests at once", async () => {
  const intake = new PushIntake();
  const push = { data: { channelId: "Alerts test medium", title: "Test notification", body: "Here" } };
  await intake.take(push);
  await intake.take(push);
  await vi.waitFor(async () => expect(await bodies()).toEqual(["901 Here", "902 Here"]));
});

test("of two alerts that come while the page has just loaded neither takes the other's place", async () => {
  const intake = new PushIntake();
  await Promise.all([intake.take(alert("one")), intake.take(alert("two"))]);
  await vi.waitFor(async () => expect(await bodies()).toEqual(["901 one"]));
  expect((await platform.notifications.pending()).map(({ id, body }) => [id, body])).toEqual([[902, "two"]]);
});

test("a page that slept when a push came doesn't tell of it again", async () => {
  new PushIntake().start();
  const ask = (until: number) => platform.ask("push", [alert("Full"), until], 0, false);
  expect([await ask(start), await ask(start + 5000)]).toEqual([false, true]);
  await vi.waitFor(async () => expect(await bodies()).toEqual(["901 Full"]));
});

test("a tap on what can be answered opens its field in the tray, where it stays while the player types; others lead on", async () => {
  listenForAlerts(device as unknown as DeviceNotices);
  const tray = find("NotificationTray")!;
  const [tap] = device.onTap.mock.lastCall as [DeviceNotices["onTap"] extends (answer: infer A) => void ? A : never];
  const reply = { id: "reply", title: "Reply", inputLabel: "Your words" };
  await platform.notifications.show({ ...shown(), id: 1, actions: [reply] });
  await platform.notifications.show({ ...shown(), id: 2 });
  await tap({ purpose: "alert", id: 2 });
  expect(tray.isOpen).toBe(false);
  await tap({ purpose: "alert", id: 1 });
  await tray.clearOld();
  expect([tray.isOpen, tray.answering]).toEqual([true, { to: "alert 1", action: reply }]);
  expect(await platform.notifications.shown()).toMatchObject([{ id: 1 }]);
});

test("the numbers go on after a reload and begin again after 990", async () => {
  const post = (id: number) =>
    platform.notifications.show({
      purpose: "alert",
      id,
      title: "",
      body: "old",
      channel: { id: "c", name: "", description: "" },
    });
  await post(989);
  const intake = new PushIntake();
  for (const body of ["a", "b", "c"]) {
    await intake.take(alert(body));
    clock.step(5000);
  }
  await vi.waitFor(async () => expect(await bodies()).toEqual(["989 old", "990 a", "900 b", "901 c"]));
});

const channel = (more: Partial<Channel> = {}): Channel => ({
  id: "c",
  name: "c",
  description: "",
  sound: "alerts/car_start.wav",
  vibration: [0, 400],
  ...more,
});
const shown = (more: Partial<Channel> = {}): ShownNotification => ({
  purpose: "alert",
  id: 1,
  title: "T",
  body: "",
  channel: channel(more),
  shownAt: start,
  lateMs: 0,
});

test.each([
  ["as its channel says", {}, {}, true, ["alerts/car_start.wav"], [[0, 400]], undefined],
  ["without sound", { sound: false }, {}, true, [], [[0, 400]], undefined],
  ["without vibration", { vibration: [0] }, {}, true, ["alerts/car_start.wav"], [], undefined],
  ["quietly", { importance: "low" }, { isOn: true }, true, [], [], true],
  ["with a silent notification of the device", {}, { isOn: true }, true, ["alerts/car_start.wav"], [[0, 400]], true],
  ["by the device while the page is hidden", {}, { isOn: true, pageIsHidden: true }, true, [], [], false],
  ["by the device before the first tap", {}, { isOn: true }, false, [], [], false],
] as const)("an alert is given %s", (_, own, state, allowed, played, vibrated, silent) => {
  Object.assign(device, state);
  platform.hand.soundAllowed = () => allowed;
  signal(shown(own as Partial<Channel>));
  expect(platform.did).toMatchObject({ played, vibrated });
  expect(device.show.mock.calls.map(([, isSilent]) => isSilent)).toEqual(silent === undefined ? [] : [silent]);
});

test("a browser that refuses sound is pointed out once, until the player's tap allows it", () => {
  const closed: unknown[] = [];
  const toasts = hearToasts(
    ({ action }) => {
      action?.run();
      return action?.text;
    },
    (text) => closed.push(text),
  );
  platform.hand.soundAllowed = () => false;
  signal(shown());
  signal(shown());
  expect(toasts.filter((text) => text)).toEqual(["Tap for sound"]);
  expect(platform.did.played).toEqual(["alerts/car_start.wav"]);
  platform.hand.soundAllowed = () => true;
  clock.step(1000);
  ticker.beat();
  expect(closed).toEqual(["Tap for sound"]);
});

test("what the device doesn't show comes up over the app, and leads to its place from there", async () => {
  const toasts = hearToasts((toast) => toast);
  listenForAlerts(device as unknown as DeviceNotices);
  const responses: unknown[] = [];
  platform.on("notification.response", ({ payload }) => responses.push(payload));
  const post = (more = {}) =>
    platform.notifications.show({ purpose: "alert", id: 1, title: "T", body: "B", channel: channel(), ...more });
  await post({ ongoing: true });
  await ring("energy");
  await vi.waitFor(() => expect(find("RingingAlarms")!.ringing).toHaveLength(1));
  device.isOn = true;
  await post();
  device.isOn = false;
  expect(toasts).toEqual([]);
  await post({ payload: "energy" });
  expect(toasts).toMatchObject([{ title: "T\n", text: "B" }]);
  toasts[0]!.action!.run();
  await vi.waitFor(() => expect(responses).toEqual(["energy"]));
});

test("coming back to the app removes what the player has looked at, and nothing else", async () => {
  const post = (id: number, ongoing = false) =>
    platform.notifications.show({ purpose: "alert", id, title: "", body: "", channel: channel(), ongoing });
  await post(1);
  await post(2, true);
  const tray = new NotificationTray();
  await tray.start();
  expect(tray.news).toBe(2);
  tray.open();
  tray.close();
  await post(3);
  const next = new NotificationTray();
  await next.start();
  expect(next.news).toBe(1);
  // A tap among the device's own brought them here, and hasn't led on yet.
  device.isTapped.mockResolvedValueOnce(true);
  await next.clearOld();
  expect(next.shown).toHaveLength(3);
  await next.clearOld();
  expect(next.shown.map(({ id }) => id)).toEqual([3, 2]);
  expect(device.closeAll).toHaveBeenCalled();
});

test("after a day of chat the tray has what the host still knows, and what the player is answering", async () => {
  const tray = new NotificationTray();
  await tray.start();
  const post = (id: number) => platform.notifications.show({ ...shown(), id });
  await Promise.all(Array.from({ length: 102 }, (_, id) => post(id)));
  const held = (await platform.notifications.shown()).map(({ id }) => id);
  expect(tray.shown.map(({ id }) => id)).toEqual(held.reverse());
  const oldest = tray.shown.at(-1)!;
  tray.choose(oldest, { id: "reply", title: "Reply", inputLabel: "Your words" });
  await post(102);
  expect(tray.shown.at(-1)).toBe(oldest);
});

test("whoever dismisses all keeps an alert that comes at that moment", async () => {
  const post = (id: number) =>
    platform.notifications.show({ purpose: "alert", id, title: "", body: "", channel: channel() });
  const tray = new NotificationTray();
  await tray.start();
  await post(1);
  clock.step(100);
  const { cancelShown } = platform.notifications;
  platform.notifications.cancelShown = async (until) => {
    await post(2);
    await cancelShown.call(platform.notifications, until);
  };
  await tray.dismissAll();
  expect(tray.shown.map(({ id }) => id)).toEqual([2]);
  expect(await bodies()).toHaveLength(1);
});

const ring = (id: string, more: Partial<Alarm> = {}) =>
  platform.alarms.set({ id, kind: "alarm", at: clock.now(), message: id, vibrate: true, silent: false, ...more });
const beat = () => {
  platform.did.played.length = 0;
  clock.step(2000);
  ticker.beat();
  return platform.did.played.length;
};

test("alarms ring until they are stopped or their notification is gone", async () => {
  listenForAlerts(device as unknown as DeviceNotices);
  const alarms = find("RingingAlarms")!;
  await ring("energy");
  await ring("travel", { silent: true });
  await vi.waitFor(() => expect(alarms.ringing).toHaveLength(2));
  expect(await platform.notifications.shown()).toHaveLength(2);
  expect(find("Navigation")!.dialogs).toHaveLength(1);
  expect(beat()).toBe(1);
  await platform.notifications.dismiss("alarm energy", 0);
  expect(alarms.ringing.map(({ id }) => id)).toEqual(["travel"]);
  expect(beat()).toBe(0);
  await ring("energy");
  await vi.waitFor(() => expect(alarms.ringing).toHaveLength(2));
  expect(beat()).toBe(1);
  alarms.stop();
  expect(beat()).toBe(0);
  await vi.waitFor(async () => expect(await platform.notifications.shown()).toEqual([]));
});

test("an alarm that came due while the page was loading anew rings there, if that was just now", async () => {
  await ring("energy");
  await vi.waitFor(async () => expect(await platform.notifications.shown()).toHaveLength(1));
  const alarms = find("RingingAlarms")!;
  alarms.start();
  await vi.waitFor(() => expect(alarms.ringing.map(({ id }) => id)).toEqual(["energy"]));
  expect(beat()).toBe(1);
  alarms.stop();
  // The host was down at its moment: hours later it is only a notification.
  await ring("late", { at: clock.now() + 1000 });
  clock.step(3_600_000);
  await vi.waitFor(async () => expect(await platform.notifications.shown()).toMatchObject([{ rings: { id: "late" } }]));
  expect(alarms.ringing).toEqual([]);
});

test.each(["elsewhere", "refused"] as const)("an alarm goes on from a page that is %s to the next", async (lost) => {
  const state = new ValueStream<LinkState>("open");
  standIn("PageLink", { state });
  listenForAlerts(device as unknown as DeviceNotices);
  const before = find("RingingAlarms")!;
  await ring("energy");
  await ring("travel");
  await vi.waitFor(() => expect(before.ringing).toHaveLength(2));
  state.set(lost);
  expect([before.ringing, beat()]).toEqual([[], 0]);
  await platform.notifications.dismiss("alarm travel", 0);
  state.set("open");
  const next = new RingingAlarms();
  next.start();
  await vi.waitFor(() => expect(next.ringing.map(({ id }) => id)).toEqual(["energy"]));
  expect(beat()).toBe(1);
  clock.step(3_600_000);
  const muchLater = new RingingAlarms();
  muchLater.start();
  await platform.notifications.shown();
  expect(muchLater.ringing).toEqual([]);
  next.stop();
});
