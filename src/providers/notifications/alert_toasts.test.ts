import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { provide } from "../../config/registry.ts";
import type { DeviceNotifications, DeviceNotificationsState } from "../../platform/device_notifications.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { requestNotificationPermission, showAlertSetToast, switchAlert } from "./alert_toasts.ts";

let platform: TestPlatform;
let toasts: ToastRequest[];
let permissionState: ValueStream<DeviceNotificationsState>;

beforeEach(async () => {
  platform = await testPlatform();
  toasts = recordToasts((toast) => toast);
});
afterEach(async () => {
  await platform.end();
});

function setUpDevice(first: DeviceNotificationsState, requestPermissionOnce = async () => undefined as unknown) {
  permissionState = new ValueStream(first);
  const isOn = first.is === "on" || first.is === "while open";
  const device = { state: permissionState, isOn, requestPermissionOnce, waitForState: async () => undefined };
  provide("DeviceNotifications", () => device as unknown as DeviceNotifications);
}
const setPushTargets = (key: string | null, atComputer: boolean) => {
  platform.webPush.ways = async () => ({ key, atComputer });
};

const reason = "No push service";
test.each([
  ["notification", { is: "on" }, ["key", false], "Arrives on this device", undefined],
  ["notification", { is: "ask" }, [null, true], "Arrives on this device", undefined],
  ["notification", { is: "ask" }, ["key", true], "Arrives at your computer", "Allow here"],
  ["notification", { is: "while open", why: reason }, ["key", true], "Arrives at your computer", "Why not here?"],
  [
    "notification",
    { is: "while open", why: reason },
    ["key", false],
    "Arrives here only while the app is open",
    "Why not here?",
  ],
  ["notification", { is: "refused", why: reason }, ["key", false], "Arrives only in the app's tray", "Why not here?"],
  [
    "alarm",
    { is: "on" },
    ["key", false],
    "Rings only while the app is open, else a notification on this device",
    undefined,
  ],
] as const)("says where a %s arrives: %j, %j", async (kind, is, [key, atComputer], arrival, help) => {
  setUpDevice(is);
  setPushTargets(key, atComputer);
  for (const text of ["Energy set", "Nerve set"]) showAlertSetToast(kind, { text, seconds: 0 });
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
  expect(toasts.map(({ text }) => text)).toEqual([`Energy set\n${arrival}`, `Nerve set\n${arrival}`]);
  // The button for help is offered only once.
  expect(toasts.map(({ action }) => action?.text)).toEqual([help, undefined]);
});

test("shows only the last message when alerts are set in a row, and still offers help", async () => {
  setUpDevice({ is: "while open", why: reason });
  setPushTargets("key", false);
  const closed: string[] = [];
  const shown = recordToasts(
    ({ text, action }) => `${text.split("\n")[0]}: ${action?.text}`,
    (text) => closed.push(text),
  );
  for (const text of ["Energy set", "Nerve set"]) showAlertSetToast("notification", { text });
  await vi.waitFor(() => expect(shown).toEqual(["Energy set: Why not here?", "Nerve set: Why not here?"]));
  expect(closed).toEqual(["Energy set: Why not here?"]);
});

test("asks for permission with the first alert, then says where the alert arrives", async () => {
  const question = Promise.withResolvers<void>();
  setUpDevice({ is: "ask" }, () => question.promise);
  setPushTargets("key", false);
  requestNotificationPermission();
  showAlertSetToast("notification", { text: "Energy set" });
  await new Promise((done) => setTimeout(done, 50));
  expect(toasts).toEqual([]);
  permissionState.set({ is: "on" });
  question.resolve();
  await vi.waitFor(() => expect(toasts[0]?.text).toBe("Energy set\nArrives on this device"));
});

test("says where a switched-on alert arrives, while the alert is on and a server sends it", async () => {
  setUpDevice({ is: "on" });
  setPushTargets("key", false);
  const closed: string[] = [];
  const shown = recordToasts(
    ({ text }) => text,
    (text) => closed.push(text),
  );
  const alert = (name: string, more: object = {}) => {
    let isOn = false;
    const change = async (on: boolean) => {
      isOn = on;
    };
    return { name, isOn: () => isOn, change, ...more };
  };
  const energy = alert("Energy full");
  await switchAlert(energy, true);
  await vi.waitFor(() => expect(shown).toEqual(["Alert set: Energy full\nArrives on this device"]));
  await switchAlert(energy, false);
  expect(closed).toEqual(shown);

  // Switches the alert off before the app has found out where alerts arrive. No toast may follow.
  await switchAlert(energy, true);
  await switchAlert(energy, false);
  await switchAlert(alert("Refused", { change: async () => false }), true);
  await switchAlert(alert("Refills", { needsCloud: true }), true);
  await new Promise((done) => setTimeout(done, 50));
  expect(shown).toHaveLength(1);
});
