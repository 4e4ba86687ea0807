import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide } from "../../config/registry.ts";
import type { DeviceNotifications, DeviceNotificationsAvailability } from "../../platform/device_notifications.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { switchAlertWithActivationToast } from "./alert_switch.ts";
import { requestNotificationPermissionOnce, showAlertWasSetToast } from "./alert_toasts.ts";

let platform: TestPlatform;
let toasts: ToastRequest[];
let permissionState: ValueStream<DeviceNotificationsAvailability>;

beforeEach(async () => {
  platform = await createTestPlatform();
  toasts = recordToasts((toast) => toast);
});
afterEach(async () => {
  await platform.end();
});

function setUpDevice(
  initialState: DeviceNotificationsAvailability,
  requestPermissionOnce = async () => undefined as unknown,
) {
  permissionState = new ValueStream(initialState);
  const canShow = initialState.is === "on" || initialState.is === "while open";
  const device = {
    availabilityStream: permissionState,
    canShow,
    requestPermissionOnce,
    waitUntilAvailabilityUpdated: async () => undefined,
  };
  provide("DeviceNotifications", () => device as unknown as DeviceNotifications);
}
const setPushTargets = (key: string | null, atComputer: boolean) => {
  platform.webPush.getWaysToNotifyWhileClosed = async () => ({
    applicationServerKey: key,
    alsoAppearsOnHostComputer: atComputer,
  });
};

const unavailableReason = "No push service";
test.each([
  ["notification", { is: "on" }, ["key", false], "Arrives on this device", undefined],
  ["notification", { is: "ask" }, [null, true], "Arrives on this device", undefined],
  ["notification", { is: "ask" }, ["key", true], "Arrives at your computer", "Allow here"],
  [
    "notification",
    { is: "while open", why: unavailableReason },
    ["key", true],
    "Arrives at your computer",
    "Why not here?",
  ],
  [
    "notification",
    { is: "while open", why: unavailableReason },
    ["key", false],
    "Arrives here only while the app is open",
    "Why not here?",
  ],
  [
    "notification",
    { is: "refused", why: unavailableReason },
    ["key", false],
    "Arrives only in the app's tray",
    "Why not here?",
  ],
  [
    "alarm",
    { is: "on" },
    ["key", false],
    "Rings only while the app is open, else a notification on this device",
    undefined,
  ],
] as const)("says where a %s arrives: %j, %j", async (type, is, [key, atComputer], arrivalText, helpButtonText) => {
  setUpDevice(is);
  setPushTargets(key, atComputer);
  for (const text of ["Energy set", "Nerve set"]) showAlertWasSetToast(type, { text, seconds: 0 });
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
  expect(toasts.map(({ text }) => text)).toEqual([`Energy set\n${arrivalText}`, `Nerve set\n${arrivalText}`]);
  // Expects the help button only in the first toast.
  expect(toasts.map(({ action }) => action?.text)).toEqual([helpButtonText, undefined]);
});

test("shows only the last message when alerts are set in a row, and still offers help", async () => {
  setUpDevice({ is: "while open", why: unavailableReason });
  setPushTargets("key", false);
  const closedToasts: string[] = [];
  const shownToasts = recordToasts(
    ({ text, action }) => `${text.split("\n")[0]}: ${action?.text}`,
    (text) => closedToasts.push(text),
  );
  for (const text of ["Energy set", "Nerve set"]) showAlertWasSetToast("notification", { text });
  await vi.waitFor(() => expect(shownToasts).toEqual(["Energy set: Why not here?", "Nerve set: Why not here?"]));
  expect(closedToasts).toEqual(["Energy set: Why not here?"]);
});

test("asks for permission with the first alert, then says where the alert arrives", async () => {
  const permissionPrompt = Promise.withResolvers<void>();
  setUpDevice({ is: "ask" }, () => permissionPrompt.promise);
  setPushTargets("key", false);
  requestNotificationPermissionOnce();
  showAlertWasSetToast("notification", { text: "Energy set" });
  await new Promise((done) => setTimeout(done, 50));
  expect(toasts).toEqual([]);
  permissionState.set({ is: "on" });
  permissionPrompt.resolve();
  await vi.waitFor(() => expect(toasts[0]?.text).toBe("Energy set\nArrives on this device"));
});

test("says where a switched-on alert arrives, while the alert is on and a server sends it", async () => {
  setUpDevice({ is: "on" });
  setPushTargets("key", false);
  const closedToasts: string[] = [];
  const shownToasts = recordToasts(
    ({ text }) => text,
    (text) => closedToasts.push(text),
  );
  const createAlertSwitch = (name: string, more: object = {}) => {
    let isOn = false;
    const setAlertOn = async (on: boolean) => {
      isOn = on;
    };
    return { name, isAlertOn: () => isOn, setAlertOn, ...more };
  };
  const energySwitch = createAlertSwitch("Energy full");
  await switchAlertWithActivationToast(energySwitch, true);
  await vi.waitFor(() => expect(shownToasts).toEqual(["Alert set: Energy full\nArrives on this device"]));
  await switchAlertWithActivationToast(energySwitch, false);
  expect(closedToasts).toEqual(shownToasts);

  // Switches the alert off before the app has found out where alerts arrive. No toast may follow.
  await switchAlertWithActivationToast(energySwitch, true);
  await switchAlertWithActivationToast(energySwitch, false);
  await switchAlertWithActivationToast(createAlertSwitch("Refused", { setAlertOn: async () => false }), true);
  await switchAlertWithActivationToast(createAlertSwitch("Refills", { needsRealCloud: true }), true);
  await new Promise((done) => setTimeout(done, 50));
  expect(shownToasts).toHaveLength(1);
});
