import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import type { LinkState } from "../../platform/page_link.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { forgetAlertsOfOthers } from "../../services/alerts_of_others.ts";
import { channelOf } from "../../services/notification_channels.ts";
import { standIn } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { browserTab, hearToasts } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { letGo } from "../../utils/when_leaving.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { sendHeldReminders } from "./held_reminders.ts";
import { Reminders } from "./reminders.ts";

const minute = 60_000;
let platform: TestPlatform;
let start: number;
let toasts: string[];
/** When each player leaves hospital. */
let releases: Map<number, number | null>;
let reminders: Reminders;

beforeEach(async () => {
  platform = await testPlatform();
  start = Date.UTC(2026, 0, 5, 12);
  clock.stopAt(start);
  toasts = hearToasts(({ text }) => text);
  register("SettingsProvider", new SettingsProvider());
  standIn("UserController", { playerId: 7 });
  releases = new Map([[123, start + 30 * minute]]);
  reminders = new Reminders({
    purpose: "release",
    due: (player) => releases.get(player),
    look: (player) => ({
      name: `Release of ${player}`,
      short: "W",
      title: "WAR",
      body: `${player} leaves hospital`,
      payload: `war:${player}`,
      channel: (vibration) => channelOf("Manual war", vibration),
      icon: "notification_hospital",
      color: 0,
    }),
  });
});
afterEach(async () => {
  await platform.end();
  clock.reset();
});

const planned = async () =>
  (await platform.notifications.pending()).map(({ id, at, body }) => `${id} in ${(at - start) / minute}: ${body}`);

test("a page can remind of another player's release, which may come earlier, be unknown, or be over", async () => {
  await reminders.toggle(123);
  expect([reminders.isSet(123), reminders.isSet(124), await planned()]).toEqual([
    true,
    false,
    ["123 in 30: 123 leaves hospital"],
  ]);
  releases.set(123, start + 20 * minute);
  await reminders.check();
  expect(await planned()).toEqual(["123 in 20: 123 leaves hospital"]);
  // Somebody opens the page anew, and the roster isn't read yet.
  releases.delete(123);
  await reminders.check();
  expect(reminders.isSet(123)).toBe(true);
  releases.set(123, null);
  await reminders.check();
  expect([reminders.isSet(123), await planned()]).toEqual([false, []]);
});

test("what is tapped while the computer still answers something else leaves with a page that ends", async () => {
  const { pending } = platform.notifications;
  platform.notifications.pending = () => new Promise<never>(() => undefined);
  void reminders.check();
  void reminders.toggle(123);
  await Promise.resolve();
  letGo();
  await vi.waitFor(async () => expect(await pending.call(platform.notifications)).toHaveLength(1));
});

test("a second tap before the first one shows doesn't undo it", async () => {
  await Promise.all([reminders.toggle(123), reminders.toggle(123)]);
  expect([reminders.isSet(123), (await planned()).length]).toEqual([true, 1]);
  await Promise.all([reminders.toggle(123), reminders.toggle(123)]);
  expect([reminders.isSet(123), await planned()]).toEqual([false, []]);
});

test.each([
  [
    "doesn't answer",
    () => new Promise<never>(() => undefined),
    /^Release of 123 notification not changed: your computer/,
  ],
  ["is full", () => Promise.reject(new PlatformError("other", "no room left")), /not changed: no room left$/],
])("the player learns that nothing is set when the computer %s", async (_, fails, said) => {
  const { pending } = platform.notifications;
  platform.notifications.pending = fails;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const tap = reminders.toggle(123);
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await tap;
  platform.notifications.pending = pending;
  expect([toasts, await planned()]).toEqual([[expect.stringMatching(said)], []]);
});

test.each([
  ["reaches the computer from the next page", () => undefined, 1, /notification set for/],
  ["can be cancelled again", () => reminders.toggle(123), 0, /notification cancelled!$/],
  ["isn't set once its time is over", () => clock.stopAt(start + 31 * minute), 0, /not set: it was due at/],
  [
    "is none of another player's",
    () => void standIn("UserController", { playerId: 8 }),
    0,
    /once your computer answers$/,
  ],
])("a reminder that is tapped while the line is cut %s", async (_, happens, count, said) => {
  browserTab();
  standIn("PageLink", { state: new ValueStream<LinkState>("lost") });
  await reminders.toggle(123);
  expect([reminders.isSet(123), toasts, await planned()]).toEqual([
    true,
    ["Release of 123 notification will be set once your computer answers"],
    [],
  ]);
  await happens();
  const state = new ValueStream<LinkState>("connecting");
  standIn("PageLink", { state });
  sendHeldReminders();
  state.set("open");
  await vi.waitFor(() => expect(sessionStorage.getItem("kuvo_heldReminders")).toBe("[]"));
  await vi.waitFor(() => expect(toasts.at(-1)).toMatch(said));
  expect(await planned()).toHaveLength(count);
});

test("a reminder that is tapped on a line that has died unseen reaches the computer from the next page", async () => {
  browserTab();
  const { pending, schedule } = platform.notifications;
  const dead = () => new Promise<never>(() => undefined);
  Object.assign(platform.notifications, { pending: dead, schedule: dead });
  const tap = reminders.toggle(123);
  await Promise.resolve();
  letGo();
  await vi.waitFor(() => expect(sessionStorage.getItem("kuvo_heldReminders")).toContain("WAR"));
  letGo();
  await tap;
  Object.assign(platform.notifications, { pending, schedule });
  standIn("PageLink", { state: new ValueStream<LinkState>("open") });
  sendHeldReminders();
  await vi.waitFor(async () => expect(await planned()).toHaveLength(1));
  await vi.waitFor(() => expect(sessionStorage.getItem("kuvo_heldReminders")).toBe("[]"));
});

test("another player finds neither reminders nor news of the former one", async () => {
  await reminders.toggle(123);
  await forgetAlertsOfOthers(7);
  expect(await planned()).toHaveLength(1);
  standIn("UserController", { playerId: 8 });
  await reminders.retrieve();
  expect(reminders.isSet(123)).toBe(false);
  const channel = channelOf("Alerts messages", { name: "short", pattern: [] });
  await platform.notifications.show({ purpose: "alert", id: 901, title: "Message", body: "For player 7", channel });
  await forgetAlertsOfOthers(8);
  expect([await planned(), await platform.notifications.shown()]).toEqual([[], []]);
});
