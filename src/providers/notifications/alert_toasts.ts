/**
 * Toasts that confirm a new alert or reminder and say where it will arrive: on this device, at the host's computer, or
 * only in the app's tray. Code that sets an alert first calls `requestNotificationPermissionOnce`, and at the end
 * `showAlertWasSetToast`. For an alert with a switch, `switchAlertWithActivationToast` does both.
 */
import { find } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { platform } from "../../platform/platform.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, type ToastRequest } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";

/** Maximum wait for the user's response to the browser's permission prompt. */
const maxPermissionWaitMs = 30_000;

/** Where an alert appears while no client is open. */
type DeliveryPlaceWhileClosed = "device" | "computer" | "tray";
const alertDeliveryPlaceTexts = { device: "on this device", computer: "at your computer", tray: "in the app's tray" };

let whenPermissionAnswered: Promise<unknown> = Promise.resolve();
const devicesWithHelpShown = new WeakSet<DeviceNotifications>();
const permissionTimeoutError = new Error("Where alerts arrive isn't known");
const logError = (error: unknown) => void log(errorText(error));

/**
 * Asks the user to allow notifications when they set an alert for the first time. Must be called first in the tap's
 * handler, because browsers show their permission prompt only in response to a tap.
 */
export function requestNotificationPermissionOnce() {
  whenPermissionAnswered = Promise.resolve(find("DeviceNotifications")?.requestPermissionOnce()).catch(logError);
}

/** Resolves when the user has responded to the permission prompt, or has ignored it for too long. */
export const waitForPermissionResponse = (): Promise<unknown> =>
  withTimeout(whenPermissionAnswered, maxPermissionWaitMs, permissionTimeoutError).catch(logError);

async function findAlertDeliveryPlaceWhileClosed(
  device: DeviceNotifications | undefined,
): Promise<DeliveryPlaceWhileClosed> {
  await whenPermissionAnswered;
  await device?.waitUntilAvailabilityUpdated();
  const { applicationServerKey, alsoAppearsOnHostComputer } = await platform().webPush.getWaysToNotifyWhileClosed();
  if (device?.availabilityStream.value.is === "on" || applicationServerKey === null) return "device";
  return alsoAppearsOnHostComputer ? "computer" : "tray";
}

function getDeliveryPlaceText(
  notificationType: NotificationType,
  deliveryPlace: DeliveryPlaceWhileClosed,
  device: DeviceNotifications | undefined,
): string {
  if (notificationType !== "notification")
    return `Rings only while the app is open, else a notification ${alertDeliveryPlaceTexts[deliveryPlace]}`;
  if (deliveryPlace !== "tray") return `Arrives ${alertDeliveryPlaceTexts[deliveryPlace]}`;
  return device?.canShow ? "Arrives here only while the app is open" : "Arrives only in the app's tray";
}

let latestAlertToast: { close(): void; helpedDevice: DeviceNotifications | undefined; closesAt: number } | undefined;

/**
 * Shows the toast in place of the previous one, so that several alerts set in a row don't cover the next buttons. With
 * `device`, the toast gets a button that helps to receive alerts there.
 */
function replaceLatestToast(toast: ToastRequest, device?: DeviceNotifications): () => void {
  const now = performance.now();
  if (latestAlertToast && latestAlertToast.closesAt > now) {
    latestAlertToast.close();
    // Offers the help button again, because the toast closed before the user could tap it.
    if (latestAlertToast.helpedDevice) devicesWithHelpShown.delete(latestAlertToast.helpedDevice);
  }
  const action = device && createNotificationHelpActionOnce(device);
  const closeToast = showToast({ ...toast, action });
  latestAlertToast = { close: closeToast, helpedDevice: action && device, closesAt: now + (toast.seconds ?? 3) * 1000 };
  return closeToast;
}

/**
 * Returns a toast button that asks for permission to show notifications, or opens the tray, which explains why alerts
 * don't arrive on this device. Returns undefined if the device has had that button before.
 */
function createNotificationHelpActionOnce(device: DeviceNotifications): ToastRequest["action"] {
  if (devicesWithHelpShown.has(device)) return undefined;
  devicesWithHelpShown.add(device);
  if (device.availabilityStream.value.is === "ask")
    return { text: "Allow here", run: () => unawaited(device.requestPermissionAndSubscribe(), "permission") };
  return { text: "Why not here?", run: () => find("NotificationTray")?.openTray() };
}

/**
 * Shows a toast that an alert is set, and where it will arrive. The toast appears later, as the user may first have to
 * allow notifications, and not at all if `isAlertStillSet` resolves to false by then. Returns a function that closes
 * the toast.
 */
export function showAlertWasSetToast(
  notificationType: NotificationType,
  toast: ToastRequest,
  isAlertStillSet = async () => true,
): () => void {
  let closeToast: (() => void) | undefined;
  const showToastWhenReady = async () => {
    const device = find("DeviceNotifications");
    const deliveryPlace = await withTimeout(
      findAlertDeliveryPlaceWhileClosed(device),
      maxPermissionWaitMs,
      permissionTimeoutError,
    ).catch(logError);
    if (!(await isAlertStillSet())) return;
    if (!deliveryPlace) closeToast = replaceLatestToast(toast);
    else {
      const text = `${toast.text}\n${getDeliveryPlaceText(notificationType, deliveryPlace, device)}`;
      closeToast = replaceLatestToast({ ...toast, text }, deliveryPlace === "device" ? undefined : device);
    }
  };
  unawaited(showToastWhenReady(), "toast");
  return () => closeToast?.();
}
