/*
 * Lets web pages schedule, cancel and look up notifications, set alarms and timers, and ask for
 * the platform. Arguments arrive unchecked, so the handlers that take any validate them before
 * they call `WebviewNotificationsHelper` or `Notifications`. Failures reach the page in two ways:
 * missing or out-of-range values give a logged error reply, while a field of the wrong type makes
 * the call reject. The payload written when scheduling starts with the timestamp, and
 * `getNotification` reads it back from there, so both must keep the same format.
 */
import type { Notifications } from "../../../platform/notifications.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { clock } from "../../../utils/clock.ts";
import { isNonArrayObject } from "../../../utils/is_plain_object.ts";
import {
  createLoggedErrorReply,
  createSuccessReply,
  isInt,
  readFieldOrThrow,
  type SuccessOrErrorReply,
  type UncheckedFields,
} from "./arguments.ts";
import { registerHandlersAlsoForTestPage } from "./handler_permissions.ts";
import {
  findPendingPageNotification,
  pageNotificationPurpose,
  payloadSeparator,
  toAppNotificationId,
  WebviewNotificationsHelper,
} from "./webview_notifications_helper.ts";

/**
 * Page ids have their own range, 0 to 9999 inclusive. `toAppNotificationId` converts them to the
 * app's ids.
 */
const isValidPageNotificationId = (id: unknown): id is number => isInt(id) && id >= 0 && id <= 9999;

/** Returns the first argument, or null if there is none. Throws if it isn't an object. */
function getFirstArgument(args: unknown[]): UncheckedFields | null {
  const firstArgument = args[0] ?? null;
  if (firstArgument !== null && !isNonArrayObject(firstArgument)) throw new Error("The argument must be an object");
  return firstArgument;
}

/**
 * Checks the required fields first, then the optional ones, and schedules after all of them have
 * passed. `readFieldOrThrow` runs while the argument object is being built, so a wrong type
 * rejects the call before anything is scheduled.
 */
async function scheduleNotification(
  assessPermissions: () => Promise<unknown>,
  args: unknown[],
): Promise<SuccessOrErrorReply> {
  const createRefusal = (message: string) => createLoggedErrorReply(message, "Notification");
  const fields = getFirstArgument(args);
  if (!fields) return createRefusal("No arguments provided for scheduleNotification");
  // Compares with null instead of testing for falsy values, because 0 is a valid id. An empty
  // title passes, too.
  const missingFields = ["title", "id", "timestamp"].filter((name) => fields[name] == null);
  if (missingFields.length > 0) return createRefusal(`Missing required parameter(s): ${missingFields.join(", ")}`);
  const { id, timestamp, urlCallback = null } = fields;
  if (!isValidPageNotificationId(id)) return createRefusal('Parameter "id" must be an integer between 0 and 9999');
  // The value must be in milliseconds. A timestamp in seconds, such as 1700000000, would mean
  // January 1970 and is refused as past. The current millisecond itself is accepted.
  if (!isInt(timestamp) || timestamp < clock.now()) {
    return createRefusal('Parameter "timestamp" must be a future Unix timestamp in milliseconds');
  }
  if (urlCallback !== null && typeof urlCallback !== "string") {
    return createRefusal('Parameter "urlCallback" must be a string');
  }
  // The payload has the separator even without a `urlCallback`, so its first part is the timestamp
  // in either case.
  const resultMessage = await WebviewNotificationsHelper.scheduleJsNotification(assessPermissions, {
    id,
    timestamp,
    title: readFieldOrThrow(fields, "title", "text"),
    subtitle: readFieldOrThrow(fields, "subtitle", "text", ""),
    payload: `${timestamp}${payloadSeparator}${urlCallback ?? ""}`,
    overwriteID: readFieldOrThrow(fields, "overwriteID", "bool", false),
    launchNativeToast: readFieldOrThrow(fields, "launchNativeToast", "bool", true),
    toastMessage: readFieldOrThrow(fields, "toastMessage", "text", ""),
    toastColor: readFieldOrThrow(fields, "toastColor", "text", "blue"),
    toastDurationSeconds: readFieldOrThrow(fields, "toastDurationSeconds", "int", 3),
  });
  // The helper reports failure through its text: a message that starts with "Error" becomes an
  // error reply. Changing the wording of such messages there would turn failures into successes
  // here.
  return resultMessage.startsWith("Error") ? createRefusal(resultMessage) : createSuccessReply(resultMessage);
}

/**
 * Returns the registered handlers, whose keys are the names that pages call; renaming a key breaks
 * those pages. `assessPermissions` is passed on for scheduling, while `notifications` serves to
 * find and cancel what is pending.
 */
export function addNotificationHandlers(
  assessPermissions: () => Promise<unknown>,
  notifications: Notifications,
  controller: WebViewController,
) {
  /** Checks the `id` that a web page has passed and calls `handleId` with it, or returns an error for the page. */
  const withCheckedId = async (args: unknown[], handleId: (id: number) => Promise<SuccessOrErrorReply | object>) => {
    const fields = getFirstArgument(args);
    if (fields?.id == null) return createLoggedErrorReply('Missing required parameter "id"', "Notification");
    // An id such as "5" throws here and rejects the call, whereas 10000 passes this line and gets
    // an error reply from the range check.
    const id = readFieldOrThrow(fields, "id", "int");
    if (!isValidPageNotificationId(id))
      return createLoggedErrorReply('Parameter "id" must be between 0 and 9999', "Notification");
    return handleId(id);
  };
  const createUnknownIdReply = (id: number) =>
    createLoggedErrorReply(`Notification with ID ${id} does not exist`, "Notification");

  return registerHandlersAlsoForTestPage(controller, {
    scheduleNotification: (args) => scheduleNotification(assessPermissions, args),
    cancelNotification: (args) =>
      withCheckedId(args, async (id) => {
        // Looks for the notification first, so that the page learns of an unknown id instead of
        // getting a success reply for it.
        if (!(await findPendingPageNotification(notifications, id))) return createUnknownIdReply(id);
        await notifications.cancel(pageNotificationPurpose, toAppNotificationId(id));
        return createSuccessReply(`Notification with ID ${id} cancelled successfully`);
      }),
    getNotification: (args) =>
      withCheckedId(args, async (id) => {
        const pendingNotification = await findPendingPageNotification(notifications, id);
        if (!pendingNotification) return createUnknownIdReply(id);
        // Takes the part before the first separator as the timestamp. A missing payload or one
        // without a leading number gives NaN, which becomes 0.
        const timestamp = Number.parseInt(pendingNotification.payload?.split(payloadSeparator)[0] ?? "", 10) || 0;
        const notificationData = { id, timestamp, title: pendingNotification.title, body: pendingNotification.body };
        return { ...createSuccessReply(`Notification with ID ${id} found`), data: notificationData };
      }),
    setAlarm: async (args) => {
      const fields = getFirstArgument(args);
      if (fields?.timestamp == null)
        return createLoggedErrorReply("Missing required parameter: timestamp", "Alarm Handler");
      const message = readFieldOrThrow(fields, "message", "text", "ZENDRA KUVO Alarm");
      // An explicit `false` is kept, as the defaults replace only null and undefined.
      const [sound, vibrate] = [
        readFieldOrThrow(fields, "sound", "bool", true),
        readFieldOrThrow(fields, "vibrate", "bool", true),
      ];
      const timestamp = readFieldOrThrow(fields, "timestamp", "int");
      return createSuccessReply(await WebviewNotificationsHelper.setWebviewAlarm(message, sound, timestamp, vibrate));
    },
    setTimer: async (args) => {
      const fields = getFirstArgument(args);
      // 0 seconds counts as given and passes this check; a fraction such as 1.5 throws below, as
      // `seconds` must be an integer.
      if (fields?.seconds == null)
        return createLoggedErrorReply("Missing required parameter: seconds", "Timer Handler");
      const message = readFieldOrThrow(fields, "message", "text", "ZENDRA KUVO Timer");
      return createSuccessReply(
        await WebviewNotificationsHelper.setAndroidTimer(message, readFieldOrThrow(fields, "seconds", "int")),
      );
    },
    getPlatform: () => ({ status: "success", platform: "Android" }),
  });
}
