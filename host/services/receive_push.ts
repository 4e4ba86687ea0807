import { randomInt, randomUUID } from "node:crypto";
import type { PushMessage } from "../../src/platform/background.ts";
import { getNotificationChannelsModifiers } from "../../src/services/notification_channels.ts";
import { getPushNotificationOptions } from "../../src/services/push_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { type JsonObject, textOrUndefined } from "../../src/utils/exact_json.ts";
import type { HostContext } from "../context.ts";
import { getBackgroundWorkContext } from "./background_work.ts";
import { getNotificationService } from "./notifications.ts";

/** Parses a push as senders write it. All values in `data` become texts. */
export function parsePushJson(pushJson: JsonObject): PushMessage {
  const notificationJson = pushJson.object("notification", undefined);
  return {
    data: Object.fromEntries(
      [...(pushJson.object("data", undefined) ?? [])].map(([key, value]) => [key, String(value)]),
    ),
    notification: notificationJson && {
      title: textOrUndefined(notificationJson.get("title")),
      body: textOrUndefined(notificationJson.get("body")),
    },
  };
}

/**
 * Maximum time for the client to take a push. A phone that has fallen asleep stays connected for a while but doesn't
 * answer.
 */
const clientPushTimeoutMs = 5000;

/**
 * Handles a push, however it arrived. An open client gets it first. If no client takes it, the host shows its
 * notification, if it has one, and runs the background handler. Returns whether a client took the push.
 */
export async function handlePushInClientOrHost(context: HostContext, receivedPush: PushMessage): Promise<boolean> {
  // Adds an id, which prevents a second notification if a reloading client has shown the push without confirming it.
  const push = { ...receivedPush, id: randomUUID() };
  if (
    await context.requestFromClient("handlePush", [push, clock.now() + clientPushTimeoutMs], clientPushTimeoutMs, false)
  )
    return true;
  const { data, notification } = push;
  // Skips chat messages, for which the background handler shows its own notification.
  if (notification && data.sendbird === undefined) {
    const { title = "", body = "" } = notification;
    // Uses the same look and tap target as a notification of the open app.
    const appearance = getPushNotificationOptions(data, await getNotificationChannelsModifiers());
    const content = { purpose: "push", id: randomInt(2 ** 31), pushId: push.id, title, body };
    await getNotificationService(context).show({ ...content, ...appearance });
  }
  await getBackgroundWorkContext(context).handlePushWithoutClient?.(push);
  return false;
}
