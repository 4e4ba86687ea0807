import type { CloudPush } from "../../src/platform/background.ts";
import { hasErrorKind } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { CloudHttpClient, getCloudConfigOrThrow } from "../cloud/cloud_client.ts";
import type { HostContext } from "../context.ts";
import { getBrowserForwardedPushReceiver } from "./browser_pushes.ts";
import { handlePushInClientOrHost, parsePushJson } from "./receive_push.ts";
import { getPrivateFileSecretStore } from "./secure_store.ts";

const logFailure = (error: unknown) => log(`push: ${errorText(error)}`, "host");

/** Creates the push service. Pushes of a real cloud project arrive through the user's browsers. */
export const createCloudPushService = (context: HostContext): CloudPush =>
  context.config.cloud?.local === false
    ? getBrowserForwardedPushReceiver(context)
    : createPushReceiverForLocalCloud(context);

/** Receives pushes of the local cloud on one permanent connection, even while no client is open. */
function createPushReceiverForLocalCloud(context: HostContext): CloudPush {
  const client = new CloudHttpClient(context);
  const secretStore = getPrivateFileSecretStore(context);
  const getTokenKey = () => `pushToken.${getCloudConfigOrThrow(context).projectId}`;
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
          .then(() => handlePushInClientOrHost(context, parsePushJson(readJsonObject(event.slice(6)))))
          .catch(logFailure);
      }
    };
    const createStreamRequest = async () => {
      text = "";
      return { url: `${getCloudConfigOrThrow(context).base}/push/stream/${token}` };
    };
    const keepListening = async () => {
      try {
        await client.keepStreamOpen(createStreamRequest, abortController.signal, handleData);
      } catch (error) {
        if (!hasErrorKind(error, "missing")) throw error;
        // Forgets the token, which the sender no longer knows. The next `getUserPushToken` requests a new one.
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
    const reply = await client.send({ url: `${getCloudConfigOrThrow(context).base}/push/register` });
    const token = (reply.parsedBody as JsonObject).text("token");
    await secretStore.set(getTokenKey(), token);
    listenForPushes(token);
    return token;
  }

  return {
    async getUserPushToken() {
      if (!isCloudOn) return null;
      const token = await readStoredToken();
      if (token) return token;
      pendingRegistration ??= requestToken().finally(() => {
        pendingRegistration = undefined;
      });
      return pendingRegistration;
    },
    async storeBrowserTokenInHost() {},
    async deleteTokensOfAllBrowsers() {
      const token = await readStoredToken();
      if (!token) return;
      pushStream?.stop.abort();
      pushStream = undefined;
      await secretStore.delete(getTokenKey());
      await client.send({ method: "DELETE", url: `${getCloudConfigOrThrow(context).base}/push/${token}` });
    },
  };
}
