import { randomInt } from "node:crypto";
import type { Push, PushMessage } from "../../src/platform/background.ts";
import { isFailure } from "../../src/platform/platform_error.ts";
import { getNotificationChannelsModifiers } from "../../src/services/notification_channels.ts";
import { appearanceOf } from "../../src/services/push_notifications.ts";
import { asText, type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { CloudClient, cloudOf } from "../cloud/cloud_client.ts";
import type { HostContext } from "../context.ts";
import { backgroundWork } from "./background_work.ts";
import { createNotifications } from "./notifications.ts";
import { createSecure } from "./secure_file.ts";

/** Reads a push as senders write it; its data are texts only. */
function pushOf(sent: JsonObject): PushMessage {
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
 * it has one, and runs the background handler.
 */
async function receivePush(context: HostContext, push: PushMessage) {
  if (await context.ask("push", [push], pageMs, false)) return;
  const { data, notification } = push;
  if (notification) {
    const { title = "", body = "" } = notification;
    // A tap on it leads to where the open app's own notification would.
    const appearance = appearanceOf(data, await getNotificationChannelsModifiers());
    await createNotifications(context).show({ purpose: "push", id: randomInt(2 ** 31), title, body, ...appearance });
  }
  await backgroundWork(context).push?.(push);
}

const logFailure = (error: unknown) => log(`push: ${errorText(error)}`, "host");

/**
 * Pushes of the local cloud over one open line, which waits for them also when no page is there. A real project's
 * pushes come through the player's browser: until a page registers one, there is no token.
 */
export function createPush(context: HostContext): Push {
  const client = new CloudClient(context);
  const secure = createSecure(context);
  const key = () => `pushToken.${cloudOf(context).projectId}`;
  let listening: { token: string; stop: AbortController } | undefined;

  function listen(token: string) {
    if (listening?.token === token) return;
    listening?.stop.abort();
    const stop = new AbortController();
    listening = { token, stop };
    let text = "";
    let last: Promise<unknown> = Promise.resolve();
    const take = (part: string) => {
      text += part;
      const events = text.split("\n\n");
      text = events.pop() ?? "";
      for (const event of events) {
        if (!event.startsWith("data: ")) continue;
        // One after another, so that they are shown in the order in which they came.
        last = last.then(() => receivePush(context, pushOf(readJsonObject(event.slice(6))))).catch(logFailure);
      }
    };
    const request = async () => {
      text = "";
      return { url: `${cloudOf(context).base}/push/stream/${token}` };
    };
    const run = async () => {
      try {
        await client.keepStream(request, stop.signal, take);
      } catch (error) {
        if (!isFailure(error, "missing")) throw error;
        // The sender forgot this device: the next who asks gets a new token.
        if (listening?.token === token) listening = undefined;
        if ((await secure.get(key())) === token) await secure.delete(key());
      }
    };
    unawaited(run(), "push stream");
  }

  context.atEnd(() => listening?.stop.abort());
  const isLocal = context.config.cloud?.local === true;
  const known = async () => (isLocal ? secure.get(key()) : null);
  const start = async () => {
    const token = await known();
    if (token) listen(token);
  };
  unawaited(start(), "push");

  let registering: Promise<string> | undefined;
  async function register(): Promise<string> {
    const reply = await client.send({ url: `${cloudOf(context).base}/push/register` });
    const token = (reply.body as JsonObject).text("token");
    await secure.set(key(), token);
    listen(token);
    return token;
  }

  return {
    async token() {
      if (!isLocal) return null;
      const token = await known();
      if (token) return token;
      registering ??= register().finally(() => {
        registering = undefined;
      });
      return registering;
    },
    async deleteToken() {
      const token = await known();
      if (!token) return;
      listening?.stop.abort();
      listening = undefined;
      await secure.delete(key());
      await client.send({ method: "DELETE", url: `${cloudOf(context).base}/push/${token}` });
    },
  };
}
