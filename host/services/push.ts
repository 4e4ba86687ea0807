import type { CloudPush } from "../../src/platform/background.ts";
import { hasErrorKind } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { CloudClient, getCloudConfig } from "../cloud/cloud_client.ts";
import type { HostContext } from "../context.ts";
import { getBrowserPushReceiver } from "./browser_pushes.ts";
import { parsePush, receivePush } from "./receive_push.ts";
import { getUnencryptedSecretStore } from "./secure_store.ts";

const logFailure = (error: unknown) => log(`push: ${errorText(error)}`, "host");

/** Creates the push service. Pushes of a real cloud project arrive through the user's browsers. */
export const createPushService = (context: HostContext): CloudPush =>
  context.config.cloud?.local === false ? getBrowserPushReceiver(context) : createLocalCloudPushService(context);

/** Receives pushes of the local cloud on one permanent connection, even while no client is open. */
function createLocalCloudPushService(context: HostContext): CloudPush {
  const client = new CloudClient(context);
  const secretStore = getUnencryptedSecretStore(context);
  const getTokenKey = () => `pushToken.${getCloudConfig(context).projectId}`;
  let pushStream: { token: string; stop: AbortController } | undefined;

  function listenForPushes(token: string) {
    if (pushStream?.token === token) return;
    pushStream?.stop.abort();
    const abortController = new AbortController();
    pushStream = { token, stop: abortController };
    let text = "";
    let lastPush: Promise<unknown> = Promise.resolve();
    const handleData = (chunk: string) => {
      text += chunk;
      const serverEvents = text.split("\n\n");
      text = serverEvents.pop() ?? "";
      for (const event of serverEvents) {
        if (!event.startsWith("data: ")) continue;
        // Handles pushes one after the other, so that they are shown in the order of their arrival.
        lastPush = lastPush
          .then(() => receivePush(context, parsePush(readJsonObject(event.slice(6)))))
          .catch(logFailure);
      }
    };
    const createStreamRequest = async () => {
      text = "";
      return { url: `${getCloudConfig(context).base}/push/stream/${token}` };
    };
    const keepListening = async () => {
      try {
        await client.keepStreamOpen(createStreamRequest, abortController.signal, handleData);
      } catch (error) {
        if (!hasErrorKind(error, "missing")) throw error;
        // Forgets the token, which the sender no longer knows. The next call of `getToken` requests a new token.
        if (pushStream?.token === token) pushStream = undefined;
        if ((await secretStore.get(getTokenKey())) === token) await secretStore.delete(getTokenKey());
      }
    };
    unawaited(keepListening(), "push stream");
  }

  context.onShutdown(() => pushStream?.stop.abort());
  const isCloudOn = context.config.cloud !== null;
  const readStoredToken = async () => (isCloudOn ? secretStore.get(getTokenKey()) : null);
  const startListening = async () => {
    const token = await readStoredToken();
    if (token) listenForPushes(token);
  };
  unawaited(startListening(), "push");

  let pendingRegistration: Promise<string> | undefined;
  async function requestToken(): Promise<string> {
    const reply = await client.send({ url: `${getCloudConfig(context).base}/push/register` });
    const token = (reply.parsedBody as JsonObject).text("token");
    await secretStore.set(getTokenKey(), token);
    listenForPushes(token);
    return token;
  }

  return {
    async getToken() {
      if (!isCloudOn) return null;
      const token = await readStoredToken();
      if (token) return token;
      pendingRegistration ??= requestToken().finally(() => {
        pendingRegistration = undefined;
      });
      return pendingRegistration;
    },
    async storeBrowserToken() {},
    async deleteAllTokens() {
      const token = await readStoredToken();
      if (!token) return;
      pushStream?.stop.abort();
      pushStream = undefined;
      await secretStore.delete(getTokenKey());
      await client.send({ method: "DELETE", url: `${getCloudConfig(context).base}/push/${token}` });
    },
  };
}
