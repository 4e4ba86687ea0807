import { randomInt, randomUUID } from "node:crypto";
import type { PushMessage } from "../../src/platform/background.ts";
import { getNotificationChannelsModifiers } from "../../src/services/notification_channels.ts";
import { appearanceOf } from "../../src/services/push_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { asText, type JsonObject } from "../../src/utils/exact_json.ts";
import type { HostContext } from "../context.ts";
import { backgroundWork } from "./background_work.ts";
import { createNotifications } from "./notifications.ts";

/** Reads a push as senders write it; its data are texts only. */
export function pushOf(sent: JsonObject): PushMessage {
  const shown = sent.object("notification", undefined);
  return {
    data: Object.fromEntries([...(sent.object("data", undefined) ?? [])].map(([key, value]) => [key, String(value)])),
    notification: shown && { title: asText(shown.get("title")), body: asText(shown.get("body")) },
  };
}

/** A phone that went to sleep keeps its line for a while, but answers nothing. */
const pageMs = 5000;

/**
 * Takes a push in, whatever brought it. An open page gets it; when none takes it, the host shows its notification, when
 * it has one, and runs the background handler. Tells whether a page took it.
 */
export async function receivePush(context: HostContext, sent: PushMessage): Promise<boolean> {
  // A page that is loaded anew may have shown it, and never say so.
  const push = { ...sent, id: randomUUID() };
  if (await context.ask("push", [push, clock.now() + pageMs], pageMs, false)) return true;
  const { data, notification } = push;
  // A chat message has a notification of its own, which the background handler shows.
  if (notification && data.sendbird === undefined) {
    const { title = "", body = "" } = notification;
    // A tap on it leads to where the open app's own notification would.
    const appearance = appearanceOf(data, await getNotificationChannelsModifiers());
    const told = { purpose: "push", id: randomInt(2 ** 31), push: push.id, title, body };
    await createNotifications(context).show({ ...told, ...appearance });
  }
  await backgroundWork(context).push?.(push);
  return false;
}
