/**
 * Toasts that confirm an alert and say where it will arrive: on this device, at the host's computer, or only in the
 * app's tray. Code that sets an alert first calls `requestNotificationPermission`, and at the end `showAlertSetToast`.
 * For an alert with a switch, `switchAlert` does both.
 */
import { when } from "mobx";
import { find } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { platform } from "../../platform/platform.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";

/** Maximum wait for the user's response to the browser's permission prompt. */
const maxWaitMs = 30_000;

/** Where an alert appears while no client is open. */
type AlertPlace = "device" | "computer" | "tray";
const placeTexts = { device: "on this device", computer: "at your computer", tray: "in the app's tray" };

let permissionPrompt: Promise<unknown> = Promise.resolve();
const devicesWithHelpShown = new WeakSet<DeviceNotifications>();
const timeoutError = new Error("Where alerts arrive isn't known");
const logError = (error: unknown) => void log(errorText(error));

/**
 * Asks the user to allow notifications when they set an alert for the first time. Must be called first in the tap's
 * handler.
 */
export function requestNotificationPermission() {
  permissionPrompt = Promise.resolve(find("DeviceNotifications")?.requestPermissionOnce()).catch(logError);
}

/** Resolves when the user has responded to the permission prompt, or has ignored it for too long. */
export const waitForPermissionResponse = (): Promise<unknown> =>
  withTimeout(permissionPrompt, maxWaitMs, timeoutError).catch(logError);

async function findAlertPlace(device: DeviceNotifications | undefined): Promise<AlertPlace> {
  await permissionPrompt;
  await device?.waitForState();
  const { key, atComputer } = await platform().webPush.ways();
  if (device?.state.value.is === "on" || key === null) return "device";
  return atComputer ? "computer" : "tray";
}

function getArrivalText(kind: NotificationType, place: AlertPlace, device: DeviceNotifications | undefined): string {
  if (kind !== "notification") return `Rings only while the app is open, else a notification ${placeTexts[place]}`;
  if (place !== "tray") return `Arrives ${placeTexts[place]}`;
  return device?.isOn ? "Arrives here only while the app is open" : "Arrives only in the app's tray";
}

let latestToast: { close(): void; helpedDevice: DeviceNotifications | undefined; closesAt: number } | undefined;

/** Shows the toast in place of the previous one, so that several alerts set in a row don't cover the next buttons. */
function replaceLatestToast(toast: ToastRequest, device?: DeviceNotifications): () => void {
  const now = performance.now();
  if (latestToast && latestToast.closesAt > now) {
    latestToast.close();
    // The toast closed before the user could tap its button for help, so that button is offered again.
    if (latestToast.helpedDevice) devicesWithHelpShown.delete(latestToast.helpedDevice);
  }
  const action = device && createHelpAction(device);
  const close = showToast({ ...toast, action });
  latestToast = { close, helpedDevice: action && device, closesAt: now + (toast.seconds ?? 3) * 1000 };
  return close;
}

/** Returns a toast button that helps to receive alerts on this device. Each device gets it only once. */
function createHelpAction(device: DeviceNotifications): ToastRequest["action"] {
  if (devicesWithHelpShown.has(device)) return undefined;
  devicesWithHelpShown.add(device);
  if (device.state.value.is === "ask")
    return { text: "Allow here", run: () => unawaited(device.requestPermission(), "permission") };
  return { text: "Why not here?", run: () => find("NotificationTray")?.open() };
}

/**
 * Shows a toast that an alert is set, and where it will arrive. The toast appears later, as the user may first have to
 * allow notifications, and not at all if `isStillSet` resolves to false by then. Returns a function that closes the
 * toast.
 */
export function showAlertSetToast(
  kind: NotificationType,
  toast: ToastRequest,
  isStillSet = async () => true,
): () => void {
  let close: (() => void) | undefined;
  const showWhenReady = async () => {
    const device = find("DeviceNotifications");
    const place = await withTimeout(findAlertPlace(device), maxWaitMs, timeoutError).catch(logError);
    if (!(await isStillSet())) return;
    if (!place) close = replaceLatestToast(toast);
    else {
      const text = `${toast.text}\n${getArrivalText(kind, place, device)}`;
      close = replaceLatestToast({ ...toast, text }, place === "device" ? undefined : device);
    }
  };
  unawaited(showWhenReady(), "toast");
  return () => close?.();
}

interface AlertSwitch {
  name: string;
  /** Whether the alert comes from the alert server, which the local game doesn't have. */
  needsCloud?: boolean;
  isOn(): boolean;
  /** Switches the alert. Resolves to false if that failed, or if another message is shown for it. */
  change(shouldBeOn: boolean): Promise<unknown>;
}

let latestSwitchToast: { name: string; close(): void } | undefined;

/** Handles the user's tap on an alert's switch, and shows where the alert will arrive if it is on. */
export async function switchAlert(
  { name, needsCloud, isOn, change }: AlertSwitch,
  shouldBeOn: boolean,
): Promise<boolean> {
  if (shouldBeOn) requestNotificationPermission();
  else if (latestSwitchToast?.name === name) latestSwitchToast.close();
  const isChanged = (await change(shouldBeOn)) !== false;
  const isSent = !needsCloud || !platform().config.localCloud;
  if (isChanged && shouldBeOn && isSent) {
    const toast = { text: `Alert set: ${name}`, color: toastColors.green, seconds: 5, subject: "alert set" };
    latestSwitchToast = { name, close: showAlertSetToast("notification", toast, async () => isOn()) };
  }
  return isChanged;
}

/**
 * Warns that an alert can't arrive because the main switch for such alerts is off. The warning closes when that is
 * switched on.
 */
export function warnIfMainSwitchOff(mainSwitch: AlertSwitch, toast: ToastRequest) {
  const turnOn = () => unawaited(switchAlert(mainSwitch, true), `alerts: ${mainSwitch.name}`);
  const action = { text: "Activate", run: turnOn };
  const close = showToast({ ...toast, color: toastColors.orange, seconds: 8, action });
  void when(mainSwitch.isOn, close);
}
