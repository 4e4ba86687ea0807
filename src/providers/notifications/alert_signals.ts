import { find, the } from "../../config/registry.ts";
import type { ClientDevice } from "../../platform/client_device.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { displayModeTimeoutMs, findReplyAction, type ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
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

/** Shows a notification as a toast, because the device doesn't show it and the in-app browser hides the tray. */
function showNotificationToast(notification: ShownNotification) {
  const { purpose, id, title, payload } = notification;
  const openNotification = () =>
    unawaited(the("NotificationTray").handleNotificationTap({ purpose, id }), "notification");
  showToast({
    title: `${title || "Zendra Kuvo"}\n`,
    text: prefixBodyWithLateness(notification),
    seconds: 6,
    // A newer version of the same notification replaces the toast.
    subject: `notification ${purpose} ${id}`,
    action: payload ? { text: findReplyAction(notification)?.title ?? "Open", run: openNotification } : undefined,
  });
}

/**
 * Returns whether the device's own notification should make the sound. Browsers allow no vibration while the client is
 * hidden, and no sound before the user's first tap.
 */
export const shouldLeaveSoundToDevice = (
  { canShow, isClientHidden }: DeviceNotifications,
  { canPlaySound, canVibrate }: ClientDevice,
) => canShow && (!canPlaySound() || (isClientHidden && canVibrate()));

/**
 * Shows a new notification on this device, or as a toast if the device can't show it, with sound and vibration as its
 * channel demands.
 */
export function showNotificationWithToastFallback(notification: ShownNotification) {
  const { clientDevice } = platform();
  const deviceNotifications = the("DeviceNotifications");
  // Ignores a notification that arrived while the client was asleep, because the device has already shown it.
  if (
    deviceNotifications.availabilityStream.value.is === "on" &&
    clock.now() - notification.shownAt > displayModeTimeoutMs
  )
    return;
  const { sound = true, vibration = [], importance } = notification.channel;
  const isQuietChannel = importance === "min" || importance === "low";
  const soundFile = sound === true ? defaultAlertSound : sound;
  const isSoundLeftToDevice = shouldLeaveSoundToDevice(deviceNotifications, clientDevice);
  if (deviceNotifications.canShow)
    unawaited(
      deviceNotifications.show(
        { ...notification, body: prefixBodyWithLateness(notification) },
        isQuietChannel || !soundFile || !isSoundLeftToDevice,
      ),
      "device notification",
    );
  if (isQuietChannel || isSoundLeftToDevice) return;
  // Shows no toast for alarms, which have their own dialog, or for ongoing notifications, which are updated all the
  // time.
  const isShownElsewhere =
    deviceNotifications.canShow || deviceNotifications.isClientHidden || find("NotificationTray")?.isTrayOpen;
  if (!isShownElsewhere && !notification.ongoing && !findRecentAlarmInNotification(notification))
    showNotificationToast(notification);
  if (clientDevice.canVibrate() && vibration.some((ms) => ms > 0)) clientDevice.vibrate(vibration);
  if (!soundFile) return;
  if (clientDevice.canPlaySound()) clientDevice.playSound(soundFile);
  else showSoundHintOnce(soundFile);
}
