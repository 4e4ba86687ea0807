import type { Notifications } from "../../../platform/notifications.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { clock } from "../../../utils/clock.ts";
import { isPlainObject } from "../../../utils/is_plain_object.ts";
import { type Fields, isInt, read, refusal, type StatusReply, success } from "./arguments.ts";
import { registerTriedHandlers } from "./page_rights.ts";
import {
  findPending,
  pageNotifications,
  payloadMark,
  platformId,
  WebviewNotificationsHelper,
} from "./webview_notifications_helper.ts";

const isPageId = (id: unknown): id is number => isInt(id) && id >= 0 && id <= 9999;

/** Returns the first argument, or null if there is none. Throws if it isn't an object. */
function firstOf(args: unknown[]): Fields | null {
  const given = args[0] ?? null;
  if (given !== null && !isPlainObject(given)) throw new Error("The argument must be an object");
  return given;
}

async function schedule(assessPermissions: () => Promise<unknown>, args: unknown[]): Promise<StatusReply> {
  const refuse = (message: string) => refusal(message, "Notification");
  const fields = firstOf(args);
  if (!fields) return refuse("No arguments provided for scheduleNotification");
  const missing = ["title", "id", "timestamp"].filter((name) => fields[name] == null);
  if (missing.length > 0) return refuse(`Missing required parameter(s): ${missing.join(", ")}`);
  const { id, timestamp, urlCallback = null } = fields;
  if (!isPageId(id)) return refuse('Parameter "id" must be an integer between 0 and 9999');
  if (!isInt(timestamp) || timestamp < clock.now()) {
    return refuse('Parameter "timestamp" must be a future Unix timestamp in milliseconds');
  }
  if (urlCallback !== null && typeof urlCallback !== "string") {
    return refuse('Parameter "urlCallback" must be a string');
  }
  const result = await WebviewNotificationsHelper.scheduleJsNotification(assessPermissions, {
    id,
    timestamp,
    title: read(fields, "title", "text"),
    subtitle: read(fields, "subtitle", "text", ""),
    payload: `${timestamp}${payloadMark}${urlCallback ?? ""}`,
    overwriteID: read(fields, "overwriteID", "bool", false),
    launchNativeToast: read(fields, "launchNativeToast", "bool", true),
    toastMessage: read(fields, "toastMessage", "text", ""),
    toastColor: read(fields, "toastColor", "text", "blue"),
    toastDurationSeconds: read(fields, "toastDurationSeconds", "int", 3),
  });
  return result.startsWith("Error") ? refuse(result) : success(result);
}

export function addNotificationHandlers(
  assessPermissions: () => Promise<unknown>,
  notifications: Notifications,
  controller: WebViewController,
) {
  /** Checks the `id` that a web page has passed and calls `then` with it, or returns an error for the page. */
  const withPending = async (args: unknown[], then: (id: number) => Promise<StatusReply | object>) => {
    const fields = firstOf(args);
    if (fields?.id == null) return refusal('Missing required parameter "id"', "Notification");
    const id = read(fields, "id", "int");
    if (!isPageId(id)) return refusal('Parameter "id" must be between 0 and 9999', "Notification");
    return then(id);
  };
  const unknown = (id: number) => refusal(`Notification with ID ${id} does not exist`, "Notification");

  return registerTriedHandlers(controller, {
    scheduleNotification: (args) => schedule(assessPermissions, args),
    cancelNotification: (args) =>
      withPending(args, async (id) => {
        if (!(await findPending(notifications, id))) return unknown(id);
        await notifications.cancel(pageNotifications, platformId(id));
        return success(`Notification with ID ${id} cancelled successfully`);
      }),
    getNotification: (args) =>
      withPending(args, async (id) => {
        const found = await findPending(notifications, id);
        if (!found) return unknown(id);
        const timestamp = Number.parseInt(found.payload?.split(payloadMark)[0] ?? "", 10) || 0;
        const data = { id, timestamp, title: found.title, body: found.body };
        return { ...success(`Notification with ID ${id} found`), data };
      }),
    setAlarm: async (args) => {
      const fields = firstOf(args);
      if (fields?.timestamp == null) return refusal("Missing required parameter: timestamp", "Alarm Handler");
      const message = read(fields, "message", "text", "ZENDRA KUVO Alarm");
      const [sound, vibrate] = [read(fields, "sound", "bool", true), read(fields, "vibrate", "bool", true)];
      const timestamp = read(fields, "timestamp", "int");
      return success(await WebviewNotificationsHelper.setWebviewAlarm(message, sound, timestamp, vibrate));
    },
    setTimer: async (args) => {
      const fields = firstOf(args);
      if (fields?.seconds == null) return refusal("Missing required parameter: seconds", "Timer Handler");
      const message = read(fields, "message", "text", "ZENDRA KUVO Timer");
      return success(await WebviewNotificationsHelper.setAndroidTimer(message, read(fields, "seconds", "int")));
    },
    getPlatform: () => ({ status: "success", platform: "Android" }),
  });
}
