import type { Notifications, ScheduledNotification } from "../../../platform/notifications.ts";
import { platform } from "../../../platform/platform.ts";
import { showAlertWasSetToast } from "../../../providers/notifications/alert_toasts.ts";
import { getChannel, getNotificationChannelsModifiers } from "../../../services/notification_channels.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { clock } from "../../../utils/clock.ts";
import { toastPalette } from "../../../utils/toasts.ts";

/** Tells notifications of web pages from the app's own, which may have the same ids. */
export const pageNotificationPurpose = "webview";
/** Separates the time and the address in a notification's payload. */
export const payloadSeparator = "##-88-##";
const notificationColor = 0xff9e9e9e;

/** Converts a web page's notification id (0 to 9999) to the app's own, which starts with 88. */
export const toAppNotificationId = (id: number) => Number(`88${id}`);

export async function findPendingPageNotification(
  notifications: Notifications,
  id: number,
): Promise<ScheduledNotification | undefined> {
  const pendingNotifications = await notifications.getScheduledNotifications();
  return pendingNotifications.find(
    (one) => one.purpose === pageNotificationPurpose && one.id === toAppNotificationId(id),
  );
}

/** Formats a time as "2026-05-04 12:00:00.000", in the browser's time zone. */
function formatDateTime(ms: number): string {
  const date = new Date(ms);
  return new Date(ms - date.getTimezoneOffset() * 60_000).toISOString().slice(0, -1).replace("T", " ");
}

interface PageNotification {
  id: number;
  title: string;
  subtitle: string;
  timestamp: number;
  payload: string;
  overwriteID: boolean;
  launchNativeToast: boolean;
  toastMessage: string;
  toastColor: string;
  toastDurationSeconds: number;
}

/** Returns the payload with an https address, or `undefined` if its address is invalid. */
function toPayloadWithHttpsUrl(payload: string): string | undefined {
  const [time, ...rest] = payload.split(payloadSeparator);
  const url = rest.join(payloadSeparator);
  if (url === "") return `${time}${payloadSeparator}`;
  if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) return undefined;
  return `${time}${payloadSeparator}${toHttpsUnlessConfiguredAsHttp(new URL(url).href)}`;
}

/**
 * Schedules notifications, alarms and timers for web pages. Each function returns a message for the page, which starts
 * with "Error" if the request was refused.
 */
export const WebviewNotificationsHelper = {
  async scheduleJsNotification(assessPermissions: () => Promise<unknown>, request: PageNotification): Promise<string> {
    const { id, title, subtitle, timestamp } = request;
    const { notifications } = platform();
    if (!request.payload.includes(payloadSeparator)) return "Error: Payload error, no valid timestamp found!";
    const payload = toPayloadWithHttpsUrl(request.payload);
    if (payload === undefined) return "Error: Provided payload does not contain a valid URL";
    if (await findPendingPageNotification(notifications, id)) {
      if (!request.overwriteID) return `Error: Notification with ID ${id} already exists and overwriteID=false`;
      await notifications.cancel(pageNotificationPurpose, toAppNotificationId(id));
    }
    const channel = getChannel("Manual webview", await getNotificationChannelsModifiers());
    await assessPermissions();
    await notifications.schedule({
      purpose: pageNotificationPurpose,
      id: toAppNotificationId(id),
      title,
      body: subtitle,
      payload,
      channel,
      icon: "notification_icon",
      color: notificationColor,
      priority: "high",
      at: timestamp,
    });
    if (request.launchNativeToast) {
      const color = request.toastColor.toLowerCase();
      showAlertWasSetToast("notification", {
        text: request.toastMessage || `Notification scheduled for ${formatDateTime(timestamp)}`,
        color: toastPalette[color === "red" || color === "green" ? color : "blue"],
        seconds: request.toastDurationSeconds,
        isAboutBrowser: true,
      });
    }
    return `Notification scheduled successfully with ID ${id}`;
  },

  /**
   * Sets an alarm for the time's hour and minute. Like a clock app, it ignores the date and rings at the next such
   * time.
   */
  async setWebviewAlarm(message: string, sound: boolean, timestamp: number, vibrate: boolean): Promise<string> {
    const requestedTime = new Date(timestamp);
    const nextAlarmTime = clock.date();
    nextAlarmTime.setHours(requestedTime.getHours(), requestedTime.getMinutes(), 0, 0);
    if (nextAlarmTime.getTime() <= clock.now()) nextAlarmTime.setDate(nextAlarmTime.getDate() + 1);
    const id = `webview_alarm_${requestedTime.getHours()}:${requestedTime.getMinutes()}_${message}`;
    await platform().alarms.setAlarm({
      id,
      kind: "alarm",
      at: nextAlarmTime.getTime(),
      message,
      vibrate,
      silent: !sound,
    });
    return `Alarm set successfully for ${formatDateTime(timestamp)}`;
  },

  /** Starts a timer that rings in this app after the given seconds. */
  async setAndroidTimer(message: string, seconds: number): Promise<string> {
    const at = clock.now() + seconds * 1000;
    const id = `webview_timer_${at}_${message}`;
    await platform().alarms.setAlarm({ id, kind: "timer", at, message, vibrate: true, silent: false });
    return `Timer set successfully for ${seconds} seconds`;
  },
};
