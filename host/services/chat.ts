import type { Chat } from "../../src/platform/cloud.ts";
import { decodeReplyText, type HttpRequest } from "../../src/platform/http.ts";
import { hasErrorKind, PlatformError, type PlatformErrorKind } from "../../src/platform/platform_error.ts";
import { chatNotificationPurpose } from "../../src/services/chat_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { JsonObject, type JsonWritable, readJsonObject, writeJson } from "../../src/utils/exact_json.ts";
import { errorText, keepOutOfLogs, log } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { KeyedQueue } from "../keyed_queue.ts";
import { createHttpService } from "./http.ts";
import { getNotificationService } from "./notifications.ts";
import { getPrivateFileSecretStore } from "./secure_store.ts";

const requestTimeoutMs = 15_000;
/**
 * Maximum time that a message waits for earlier ones to the same chat. Together with the request, that is less than the
 * client waits: the user can then send the message again, and it would arrive twice.
 */
const maxQueueWaitMs = 12_000;
const sessionLifetimeMs = 7 * 86_400_000;
const chatSessionSecretName = "kuvo_sendbirdSessionToken";

/** Stored data of the player who is signed in to the chat service. Never used for another player. */
interface StoredChatSession {
  player: number;
  /** Session token of the chat service. */
  session: string;
  /** When the session began, in epoch milliseconds. */
  at: number;
  /** Push token that is registered with the chat service for the user's messages. */
  push?: string;
}

const errorKindsByCode: Record<number, PlatformErrorKind> = {
  400108: "refused",
  400201: "missing",
  400401: "refused",
};

/**
 * Converts an error response. The chat service mostly uses status 400 and gives the reason by an error code of its own.
 */
function convertErrorReply(status: number, reply: JsonObject | undefined) {
  const code = reply?.number("code", 0) || status;
  const failureKind = errorKindsByCode[code] ?? (status === 429 || status >= 500 ? "network" : "other");
  return new PlatformError(failureKind, reply?.text("message", "") || `The chat refused (${code})`, code);
}

const logFailure = (error: unknown) => log(`chat: ${errorText(error)}`, "host");

/**
 * Creates the chat service. The application's token would allow acting as any chat user, so every call is limited to
 * the connected player.
 */
export function createChatService(context: HostContext): Chat {
  const http = createHttpService(context);
  const secretStore = getPrivateFileSecretStore(context);
  const playerQueue = new KeyedQueue();
  /** Sends the messages to each chat one after the other, as the chat service could otherwise swap them. */
  const messageQueue = new KeyedQueue();
  /** Whether the chat service has confirmed each reply, by the time at which the client has sent it. */
  const confirmationsBySendTime = new Map<number, Promise<boolean>>();
  let connectedPlayerId = 0;

  async function callChatApi(method: HttpRequest["method"], path: string, body?: JsonWritable): Promise<JsonObject> {
    const { chat } = context.config;
    if (!chat) throw new PlatformError("notConfigured", "The chat isn't part of this app's configuration");
    keepOutOfLogs(chat.token);
    const reply = await http.request({
      method,
      url: `${chat.base}/v3${path}`,
      headers: { "Api-Token": chat.token, "Content-Type": "application/json; charset=utf-8" },
      body: body === undefined ? undefined : writeJson(body),
      timeoutMs: requestTimeoutMs,
    });
    let responseJson: JsonObject | undefined;
    try {
      responseJson = readJsonObject(decodeReplyText(reply));
    } catch {
      // Leaves responses that aren't JSON, such as a proxy's error page, to the check below.
    }
    if (reply.status !== 200 || !responseJson) throw convertErrorReply(reply.status, responseJson);
    return responseJson;
  }

  /**
   * Returns the connected player's id. Called before anything asynchronous, so that a request never runs as the next
   * player.
   */
  function requirePlayerId(): number {
    if (connectedPlayerId === 0) throw new PlatformError("refused", "No player is connected to the chat");
    return connectedPlayerId;
  }
  const getUserPath = (id: number) => `/users/${id}`;
  const getPlayerPath = () => getUserPath(requirePlayerId());
  const getPushPreferencePath = (channelUrl: string) =>
    `${getPlayerPath()}/push_preference/${encodeURIComponent(channelUrl)}`;

  async function readConnectedPlayer(): Promise<StoredChatSession | null> {
    const storedText = await secretStore.get(chatSessionSecretName);
    if (storedText === null) return null;
    const connectedPlayer: StoredChatSession = JSON.parse(storedText);
    keepOutOfLogs(connectedPlayer.session);
    return connectedPlayer;
  }
  async function storeConnectedPlayer(connectedPlayer: StoredChatSession) {
    keepOutOfLogs(connectedPlayer.session);
    await secretStore.set(chatSessionSecretName, writeJson({ ...connectedPlayer }));
  }

  async function removePushRegistration({ player: id, push }: StoredChatSession) {
    if (!push) return;
    try {
      await callChatApi("DELETE", `${getUserPath(id)}/push/gcm/${encodeURIComponent(push)}`);
    } catch (error) {
      if (!hasErrorKind(error, "missing")) throw error;
    }
  }
  async function registerToken(token: string, storedPlayer: StoredChatSession) {
    // Removes a former token, as each message would arrive twice with two registered tokens.
    if (storedPlayer.push !== token) await removePushRegistration(storedPlayer).catch(logFailure);
    // Stores the token before it is registered. If the host ends meanwhile, the token can still be removed later.
    await storeConnectedPlayer({ ...storedPlayer, push: token });
    await callChatApi("POST", `${getUserPath(storedPlayer.player)}/push/gcm`, { gcm_reg_token: token });
  }
  /**
   * Removes the push registration and the stored session of a former player. If the chat service is unavailable, pushes
   * stop all the same: the token itself ends together with the user's API key.
   */
  async function forgetPlayer(former: StoredChatSession) {
    await removePushRegistration(former).catch(logFailure);
    await secretStore.delete(chatSessionSecretName);
  }
  const runInOrder = <T>(work: () => Promise<T>) => playerQueue.runTask("player", work);

  return {
    connect(id) {
      connectedPlayerId = id;
      return runInOrder(async () => {
        const storedPlayer = await readConnectedPlayer();
        if (storedPlayer && storedPlayer.player !== id) await forgetPlayer(storedPlayer);
        const returningPlayer = storedPlayer?.player === id ? storedPlayer : undefined;
        if (returningPlayer && clock.getMsSince(returningPlayer.at) < sessionLifetimeMs) return;
        const session = (await callChatApi("POST", `${getUserPath(id)}/token`, {})).text("token");
        await storeConnectedPlayer({ ...returningPlayer, player: id, session, at: clock.now() });
      });
    },
    disconnectAndRemovePushToken() {
      connectedPlayerId = 0;
      return runInOrder(async () => {
        const storedPlayer = await readConnectedPlayer();
        if (storedPlayer) await forgetPlayer(storedPlayer);
      });
    },

    async sendMessage(channelUrl, message, answeredNotificationId, sentAt) {
      const body = { message_type: "MESG", user_id: String(requirePlayerId()), message };
      const queuedAt = performance.now();
      const response = messageQueue.runTask(channelUrl, async () => {
        if (performance.now() - queuedAt > maxQueueWaitMs) throw new PlatformError("timeout", "The chat is too slow");
        return callChatApi("POST", `/group_channels/${encodeURIComponent(channelUrl)}/messages`, body);
      });
      const isConfirmed = response.then(() => true).catch(() => false);
      if (sentAt !== undefined) confirmationsBySendTime.set(sentAt, isConfirmed);
      await response;
      if (answeredNotificationId !== undefined)
        await getNotificationService(context)
          .dismissIfDismissible(chatNotificationPurpose, answeredNotificationId)
          .catch(logFailure);
    },
    isMessageConfirmed: async (sentAt) => confirmationsBySendTime.get(sentAt) ?? false,
    async getChannelUrls() {
      const channelListPath = `${getPlayerPath()}/my_group_channels?limit=100&member_state_filter=joined_only&order=latest_last_message&show_empty=true`;
      const channelUrls: string[] = [];
      let nextPageToken = "";
      do {
        const channelPage = await callChatApi(
          "GET",
          nextPageToken ? `${channelListPath}&token=${encodeURIComponent(nextPageToken)}` : channelListPath,
        );
        for (const channel of channelPage.list("channels")) {
          if (channel instanceof JsonObject) channelUrls.push(channel.text("channel_url"));
        }
        nextPageToken = channelPage.text("next", "");
      } while (nextPageToken);
      return channelUrls;
    },
    async getChannelPushMode(channelUrl) {
      return (await callChatApi("GET", getPushPreferencePath(channelUrl))).text("push_trigger_option");
    },
    async setChannelPushMode(channelUrl, pushMode) {
      await callChatApi("PUT", getPushPreferencePath(channelUrl), { push_trigger_option: pushMode });
    },
    async getDoNotDisturb() {
      const preference = await callChatApi("GET", `${getPlayerPath()}/push_preference`);
      return {
        isOn: preference.get("do_not_disturb") === true,
        startHour: preference.number("start_hour", 0),
        startMin: preference.number("start_min", 0),
        endHour: preference.number("end_hour", 0),
        endMin: preference.number("end_min", 0),
        timezone: preference.text("timezone", ""),
      };
    },
    async setDoNotDisturb({ isOn, startHour, startMin, endHour, endMin, timezone }) {
      await callChatApi("PUT", `${getPlayerPath()}/push_preference`, {
        do_not_disturb: isOn,
        start_hour: startHour,
        start_min: startMin,
        end_hour: endHour,
        end_min: endMin,
        timezone,
      });
    },

    async registerPushToken(token) {
      const id = requirePlayerId();
      await runInOrder(async () => {
        const storedPlayer = await readConnectedPlayer();
        if (storedPlayer?.player !== id) throw new PlatformError("refused", "Another player is connected");
        await registerToken(token, storedPlayer);
        await callChatApi("PUT", `${getUserPath(id)}/push_preference`, { push_trigger_option: "all" });
      });
    },
    replacePushToken: (token) =>
      runInOrder(async () => {
        const storedPlayer = await readConnectedPlayer();
        if (storedPlayer?.push) await registerToken(token, storedPlayer);
      }),
    unregisterPushToken: () =>
      runInOrder(async () => {
        const storedPlayer = await readConnectedPlayer();
        if (!storedPlayer?.push) return;
        await removePushRegistration(storedPlayer);
        await storeConnectedPlayer({ ...storedPlayer, push: undefined });
      }),
  };
}
