import type { Push } from "../../src/platform/background.ts";
import { isFailure } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { CloudClient, getCloudConfig } from "../cloud/cloud_client.ts";
import type { HostContext } from "../context.ts";
import { getBrowserPushes } from "./browser_pushes.ts";
import { parsePush, receivePush } from "./receive_push.ts";
import { getSecureStore } from "./secure_store.ts";

const logFailure = (error: unknown) => log(`push: ${errorText(error)}`, "host");

/** Creates the push service. Pushes of a real cloud project arrive through the user's browsers. */
export const createPush = (context: HostContext): Push =>
  context.config.cloud?.local === false ? getBrowserPushes(context) : createLocalPush(context);

/** Receives pushes of the local cloud on one permanent connection, even while no client is open. */
function createLocalPush(context: HostContext): Push {
  const client = new CloudClient(context);
  const secure = getSecureStore(context);
  const key = () => `pushToken.${getCloudConfig(context).projectId}`;
  let stream: { token: string; stop: AbortController } | undefined;

  function listen(token: string) {
    if (stream?.token === token) return;
    stream?.stop.abort();
    const stop = new AbortController();
    stream = { token, stop };
    let text = "";
    let lastPush: Promise<unknown> = Promise.resolve();
    const handleData = (part: string) => {
      text += part;
      const events = text.split("\n\n");
      text = events.pop() ?? "";
      for (const event of events) {
        if (!event.startsWith("data: ")) continue;
        // Handles pushes one after the other, so that they are shown in the order of their arrival.
        lastPush = lastPush
          .then(() => receivePush(context, parsePush(readJsonObject(event.slice(6)))))
          .catch(logFailure);
      }
    };
    const request = async () => {
      text = "";
      return { url: `${getCloudConfig(context).base}/push/stream/${token}` };
    };
    const run = async () => {
      try {
        await client.keepStreamOpen(request, stop.signal, handleData);
      } catch (error) {
        if (!isFailure(error, "missing")) throw error;
        // The sender no longer knows the token. The next caller of `token` gets a new one.
        if (stream?.token === token) stream = undefined;
        if ((await secure.get(key())) === token) await secure.delete(key());
      }
    };
    unawaited(run(), "push stream");
  }

  context.onShutdown(() => stream?.stop.abort());
  const isCloudOn = context.config.cloud !== null;
  const readToken = async () => (isCloudOn ? secure.get(key()) : null);
  const start = async () => {
    const token = await readToken();
    if (token) listen(token);
  };
  unawaited(start(), "push");

  let registering: Promise<string> | undefined;
  async function requestToken(): Promise<string> {
    const reply = await client.send({ url: `${getCloudConfig(context).base}/push/register` });
    const token = (reply.body as JsonObject).text("token");
    await secure.set(key(), token);
    listen(token);
    return token;
  }

  return {
    async token() {
      if (!isCloudOn) return null;
      const token = await readToken();
      if (token) return token;
      registering ??= requestToken().finally(() => {
        registering = undefined;
      });
      return registering;
    },
    async register() {},
    async deleteToken() {
      const token = await readToken();
      if (!token) return;
      stream?.stop.abort();
      stream = undefined;
      await secure.delete(key());
      await client.send({ method: "DELETE", url: `${getCloudConfig(context).base}/push/${token}` });
    },
  };
}
