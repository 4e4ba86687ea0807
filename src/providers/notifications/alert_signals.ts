import { find, the } from "../../config/registry.ts";
import type { ClientDevice } from "../../platform/client_device.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { displayModeTimeoutMs, findReplyAction, type ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { getNotificationTag } from "../../platform/web_notification.ts";
import { prefixBodyWithLateness } from "../../services/late_notifications.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { showToast, type ToastRequest } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { findRecentAlarmInNotification } from "./ringing_alarms.ts";

const defaultAlertSound = "alerts/slow_spring_board.wav";

/**
 * Shows a toast while the browser blocks sound, which ends with the user's first tap in the app. Closes it earlier if
 * `isStillNeeded` returns false.
 */
export function showToastWhileSoundBlocked(toast: ToastRequest, isStillNeeded = () => true) {
  const isToastNeeded = () => isStillNeeded() && !platform().clientDevice.canPlaySound();
  if (!isToastNeeded()) return;
  const closeToast = showToast(toast);
  const stopChecking = taskTicker.runEverySeconds(1, () => {
    if (isToastNeeded()) return;
    closeToast();
    stopChecking();
  });
}

let hasShownSoundHint = false;

/** Shows once that browsers block sound until the user taps anywhere in the app. */
function showSoundHintOnce(sound: string) {
  if (hasShownSoundHint) return;
  hasShownSoundHint = true;
  showToastWhileSoundBlocked({
    text: "Your browser keeps alerts silent until you tap the page",
    seconds: 20,
    action: { text: "Tap for sound", run: () => platform().clientDevice.playSound(sound) },
  });
}

/** Maximum number of notifications that are shown as toasts at a time. A busy chat would otherwise fill the screen. */
const maxNotificationToasts = 3;
/** Functions that close the toasts of the latest notifications, oldest first. */
const closeFunctionsOfLatestToasts: (() => void)[] = [];

/** Shows a notification as a toast, because the device doesn't show it and the in-app browser hides the tray. */
function showNotificationToast(notification: ShownNotification) {
  const { purpose, id, title, payload } = notification;
  const openNotification = () =>
    unawaited(the("NotificationTray").handleNotificationTap({ purpose, id }), "notification");
  const closeToast = showToast({
    title: `${title || "Zendra Kuvo"}\n`,
    text: prefixBodyWithLateness(notification),
    seconds: 6,
    // A newer version of the same notification replaces the toast.
    subject: `notification ${purpose} ${id}`,
    action: payload ? { text: findReplyAction(notification)?.title ?? "Open", run: openNotification } : undefined,
  });
  closeFunctionsOfLatestToasts.push(closeToast);
  if (closeFunctionsOfLatestToasts.length > maxNotificationToasts) closeFunctionsOfLatestToasts.shift()!();
}

/**
 * Returns whether the device's own notification should make the sound. Browsers allow no vibration while the client is
 * hidden, and no sound before the user's first tap.
 */
export const shouldLeaveSoundToDevice = (
  { canShow, isClientHidden }: DeviceNotifications,
  { canPlaySound, canVibrate }: ClientDevice,
) => canShow && (!canPlaySound() || (isClientHidden && canVibrate()));

/** Returns the path of the sound that the notification's channel demands, or false for none. */
const getSoundFile = ({ channel: { sound = true } }: ShownNotification): string | false =>
  sound === true ? defaultAlertSound : sound;

/** Shows a new notification on this device. Delays it as it demands, unless it is removed or replaced meanwhile. */
export function showNewNotification(notification: ShownNotification) {
  const { delayInVisibleAppMs = 0 } = notification;
  if (delayInVisibleAppMs === 0) return showNotificationWithToastFallback(notification);
  setTimeout(() => {
    if (the("NotificationTray").notifications.includes(notification))
      showNotificationWithToastFallback({ ...notification, shownAt: clock.now() });
  }, delayInVisibleAppMs);
}

/**
 * Shows a notification on this device, or as a toast if the device can't show it, with sound and vibration as its
 * channel demands.
 */
function showNotificationWithToastFallback(notification: ShownNotification) {
  const { clientDevice } = platform();
  const deviceNotifications = the("DeviceNotifications");
  // Ignores a notification that arrived while the client was asleep, because the device has already shown it.
  if (
    deviceNotifications.availabilityStream.value.is === "on" &&
    clock.now() - notification.shownAt > displayModeTimeoutMs
  )
    return;
  const { importance } = notification.channel;
  const isQuietChannel = importance === "min" || importance === "low";
  const isSoundLeftToDevice = shouldLeaveSoundToDevice(deviceNotifications, clientDevice);
  if (deviceNotifications.canShow)
    unawaited(
      deviceNotifications.show(
        { ...notification, body: prefixBodyWithLateness(notification) },
        isQuietChannel || !getSoundFile(notification) || !isSoundLeftToDevice,
      ),
      "device notification",
    );
  if (isQuietChannel || isSoundLeftToDevice) return;
  if (clock.now() - notification.shownAt + notification.lateMs > displayModeTimeoutMs)
    collectLateNotification(notification);
  else signalNotifications([notification]);
}

/** Signals notifications by a single toast, vibration and sound. */
function signalNotifications(notifications: readonly ShownNotification[]) {
  const { clientDevice } = platform();
  const { canShow, isClientHidden } = the("DeviceNotifications");
  // Shows no toast for alarms, which have their own dialog, or for ongoing notifications, which are updated all the
  // time.
  const notificationsForToast = notifications.filter((one) => !one.ongoing && !findRecentAlarmInNotification(one));
  const isShownElsewhere = canShow || isClientHidden || find("NotificationTray")?.isTrayOpen;
  if (!isShownElsewhere && notificationsForToast.length > 1)
    showToast({
      text: `${notificationsForToast.length} notifications have arrived`,
      seconds: 6,
      action: { text: "Show", run: () => the("NotificationTray").openTray() },
    });
  else if (!isShownElsewhere && notificationsForToast[0]) showNotificationToast(notificationsForToast[0]);
  const vibration = notifications.map((one) => one.channel.vibration ?? []).find((one) => one.some((ms) => ms > 0));
  if (clientDevice.canVibrate() && vibration) clientDevice.vibrate(vibration);
  const soundFile = notifications.map(getSoundFile).find((file) => file !== false);
  if (!soundFile) return;
  if (clientDevice.canPlaySound()) clientDevice.playSound(soundFile);
  else showSoundHintOnce(soundFile);
}

/**
 * Time without another late notification after which a batch is complete. After a sleep, the notifications of many hours
 * arrive at once.
 */
const lateBatchDelayMs = 1000;
const lateNotificationsByKey = new Map<string, ShownNotification>();
let lateBatchTimer: ReturnType<typeof setTimeout> | undefined;

/** Signals a late notification together with all others that arrive at the same time. */
function collectLateNotification(notification: ShownNotification) {
  lateNotificationsByKey.set(getNotificationTag(notification), notification);
  clearTimeout(lateBatchTimer);
  lateBatchTimer = setTimeout(() => {
    const lateNotifications = [...lateNotificationsByKey.values()];
    lateNotificationsByKey.clear();
    signalNotifications(lateNotifications);
  }, lateBatchDelayMs);
}
