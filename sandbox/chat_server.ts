/*
 * Answers the chat requests of the local game and passes new messages on as pushes.
 * `handleRequest` checks the token, finds the route, runs its handler and saves the world; a
 * `ChatError` from these steps becomes an error reply. Handlers read and change the chat settings
 * kept in the world, including each user's push tokens. Separately, the constructor hooks into the
 * world's chat messages, and for each one the members' settings decide whose tokens get a push
 * through the cloud.
 */
import { unawaited } from "../src/utils/unawaited.ts";
import type { CloudState } from "./cloud/cloud_state.ts";
import type { Player } from "./state.ts";
import {
  type ChatMessage,
  type ChatUserSettings,
  getChatChannels,
  getChatUserSettings,
  sendChatMessage,
} from "./subjects/chat.ts";
import type { World } from "./world.ts";

const memberReplyDelayMs = 4000;

interface ChatCall {
  world: World;
  /** The variable parts of the path, such as the user's id: the groups of the route's pattern. */
  pathParams: string[];
  /**
   * The request's JSON body; an empty object if the body is empty.
   */
  sentData: Record<string, unknown>;
}

/**
 * A refusal meant for the client. `handleRequest` turns it into a reply, whereas other errors pass
 * through to its caller.
 */
class ChatError extends Error {
  readonly code: number;
  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * Takes the id from the first path part. The route for sending messages has its user in the body
 * instead, so it passes that id in as if it were a path part.
 */
function getPlayerInPathOrThrow({ world, pathParams: [id] }: ChatCall): Player {
  const player = world.getPlayer(Number(id));
  if (!player) throw new ChatError(400201, `"User" not found.`);
  return player;
}

/**
 * Handlers call this before they change anything, so a refused request leaves no trace in the
 * world.
 */
function requireMember(player: Player, channel: string) {
  if (!getChatChannels(player).includes(channel))
    throw new ChatError(400108, "The user is not a member of the channel.");
}

/**
 * The only fields that a client can set in `quiet`; others in the request are ignored.
 */
const mutedHoursFields = ["do_not_disturb", "start_hour", "start_min", "end_hour", "end_min", "timezone"];

/** Whether it is within the hours for which the user has muted notifications. */
function isWithinMutedHours(world: World, { quiet }: ChatUserSettings): boolean {
  if (quiet.do_not_disturb !== true) return false;
  const timeZone = String(quiet.timezone || "UTC");
  const timeFormat = new Intl.DateTimeFormat("en-GB", { timeZone, hour: "2-digit", minute: "2-digit" });
  const [hour = 0, minute = 0] = timeFormat.format(world.clock.now()).split(":").map(Number);
  // Minutes since midnight in the user's time zone: "22:05" becomes 22 * 60 + 5 = 1325.
  const currentMinute = hour * 60 + minute;
  const [start, end] = ["start", "end"].map(
    (boundary) => Number(quiet[`${boundary}_hour`] ?? 0) * 60 + Number(quiet[`${boundary}_min`] ?? 0),
  ) as [number, number];
  // A start after the end means that the range crosses midnight. From 22:00 (1320) to 07:00 (420),
  // both 23:30 (1410) and 06:59 (419) are muted, but 07:00 isn't, as the end is exclusive. Equal
  // times give an empty range.
  return start <= end ? currentMinute >= start && currentMinute < end : currentMinute >= start || currentMinute < end;
}

/** The local game's chat service, with other players who reply to messages. */
export class ChatServer {
  private readonly _world: World;
  private readonly _cloud: CloudState;
  private readonly _token: string;

  constructor(world: World, cloud: CloudState, token: string) {
    this._world = world;
    this._cloud = cloud;
    this._token = token;
    // Not awaited, so whoever posts a message doesn't wait for the pushes.
    world.onChatMessage = (line) => unawaited(this._sendPushNotifications(line), "chat");
  }

  /**
   * Every refusal has status 400, even a wrong token or an unknown address; clients tell them
   * apart by `code`. A body that isn't valid JSON throws a SyntaxError to the caller.
   */
  handleRequest(method: string, path: string, token: unknown, body: string): { status: number; body: object } {
    try {
      if (token !== this._token) throw new ChatError(400401, "Invalid Api-Token.");
      for (const [routeMethod, pattern, handle] of this._routes) {
        const pathMatch = routeMethod === method ? pattern.exec(path) : null;
        if (!pathMatch) continue;
        // Decoded only after matching, so an encoded slash in a channel name can't split the path
        // into more parts.
        const pathParams = pathMatch.slice(1).map(decodeURIComponent);
        const reply = handle({ world: this._world, pathParams, sentData: body ? JSON.parse(body) : {} });
        // Runs after read requests too; skipped if the handler throws.
        this._world.save();
        return { status: 200, body: reply };
      }
      throw new ChatError(400404, "There is no such address.");
    } catch (error) {
      if (!(error instanceof ChatError)) throw error;
      return { status: 400, body: { error: true, code: error.code, message: error.message } };
    }
  }

  /**
   * The patterns are anchored at both ends, so the push preference of a channel and that of the
   * whole account can't be mistaken for each other.
   */
  private readonly _routes: [method: string, path: RegExp, handle: (call: ChatCall) => object][] = [
    [
      "POST",
      /^\/v3\/users\/([^/]+)\/token$/,
      (call) => ({
        token: `session-of-${getPlayerInPathOrThrow(call).id}-${crypto.randomUUID()}`,
        expires_at: Date.now() + 604_800_000,
      }),
    ],
    [
      "GET",
      /^\/v3\/users\/([^/]+)\/my_group_channels$/,
      (call) => ({
        channels: getChatChannels(getPlayerInPathOrThrow(call)).map((channel_url) => ({ channel_url })),
        next: "",
      }),
    ],
    [
      "POST",
      /^\/v3\/group_channels\/([^/]+)\/messages$/,
      ({ world, pathParams: [channel = ""], sentData }) => {
        const player = getPlayerInPathOrThrow({ world, pathParams: [String(sentData.user_id)], sentData });
        requireMember(player, channel);
        const { id, text } = sendChatMessage(world, player, channel, String(sentData.message));
        // The reply goes straight to `sendChatMessage` and not through this route, so it doesn't
        // cause a further reply.
        this._replyAsMemberLater(player, channel, "Got it.");
        return { type: "MESG", message_id: id, message: text };
      },
    ],
    [
      "GET",
      /^\/v3\/users\/([^/]+)\/push_preference\/([^/]+)$/,
      (call) => ({
        push_trigger_option:
          getChatUserSettings(call.world, getPlayerInPathOrThrow(call)).push[call.pathParams[1]!] ?? "default",
      }),
    ],
    [
      "PUT",
      /^\/v3\/users\/([^/]+)\/push_preference\/([^/]+)$/,
      (call) => {
        const player = getPlayerInPathOrThrow(call);
        const [, channel = ""] = call.pathParams;
        requireMember(player, channel);
        getChatUserSettings(call.world, player).push[channel] = String(call.sentData.push_trigger_option);
        return { push_trigger_option: call.sentData.push_trigger_option };
      },
    ],
    [
      "GET",
      /^\/v3\/users\/([^/]+)\/push_preference$/,
      (call) => ({ do_not_disturb: false, ...getChatUserSettings(call.world, getPlayerInPathOrThrow(call)).quiet }),
    ],
    [
      "PUT",
      /^\/v3\/users\/([^/]+)\/push_preference$/,
      (call) => {
        const user = getChatUserSettings(call.world, getPlayerInPathOrThrow(call));
        for (const name of mutedHoursFields)
          if (name in call.sentData) user.quiet[name] = call.sentData[name] as string;
        // The account-wide option shares the map with the channels' options, under the empty key.
        if (call.sentData.push_trigger_option) user.push[""] = String(call.sentData.push_trigger_option);
        return { ...user.quiet };
      },
    ],
    [
      "POST",
      /^\/v3\/users\/([^/]+)\/push\/gcm$/,
      (call) => {
        const player = getPlayerInPathOrThrow(call);
        const user = getChatUserSettings(call.world, player);
        const token = String(call.sentData.gcm_reg_token);
        const [channel] = getChatChannels(player);
        // Must run before the token is added below: only a user without tokens gets this greeting,
        // which includes one who has deleted them all.
        if (user.tokens.length === 0 && channel)
          this._replyAsMemberLater(player, channel, `${player.name}, are you there?`);
        // A token registered again moves to the end instead of appearing twice. Beyond 20, the
        // oldest one drops out.
        user.tokens = [...user.tokens.filter((one) => one !== token), token].slice(-20);
        return { token, type: "gcm" };
      },
    ],
    [
      "DELETE",
      /^\/v3\/users\/([^/]+)\/push\/gcm\/([^/]+)$/,
      (call) => {
        const player = getPlayerInPathOrThrow(call);
        const user = getChatUserSettings(call.world, player);
        const [, token] = call.pathParams;
        if (!user.tokens.includes(token!)) throw new ChatError(400201, `"Token" not found.`);
        user.tokens = user.tokens.filter((one) => one !== token);
        return { token: [token], user: { user_id: String(player.id) } };
      },
    ],
  ];

  /** Sends a message from another member of the channel after a few seconds. */
  private _replyAsMemberLater(player: Player, channel: string, text: string) {
    const otherMembers = this._world.state.players.filter(
      (one) => one !== player && getChatChannels(one).includes(channel),
    );
    // Prefers a member with an API key over those whose key is empty; without other members there
    // is no reply.
    const otherMember = otherMembers.find(({ key }) => key) ?? otherMembers[0];
    if (!otherMember) return;
    // `unref` lets the process exit while a reply is pending; that reply is then lost. The
    // callback saves by itself, since it runs after `handleRequest` has finished.
    setTimeout(() => {
      sendChatMessage(this._world, otherMember, channel, text);
      this._world.save();
    }, memberReplyDelayMs).unref();
  }

  private async _sendPushNotifications({ channel, from, text }: ChatMessage) {
    const sender = this._world.getPlayer(from)!;
    // Push data holds only strings, so the nested details travel as JSON text.
    const pushData = {
      message: `${sender.name}: ${text}`,
      sendbird: JSON.stringify({
        type: "MESG",
        message: text,
        channel: { channel_url: channel },
        sender: { id: String(from), name: sender.name },
      }),
    };
    for (const [id, user] of Object.entries(this._world.state.chat.users)) {
      const player = this._world.getPlayer(Number(id));
      // One "off" is enough, for the channel or the account: another option for the channel
      // doesn't override an account that is off. A missing option counts as on.
      const isPushOff = [user.push[channel], user.push[""]].includes("off");
      if (
        !player ||
        player === sender ||
        !getChatChannels(player).includes(channel) ||
        isPushOff ||
        isWithinMutedHours(this._world, user)
      )
        continue;
      // `sendPush` returns false for an unregistered token; that is ignored here, so the remaining
      // tokens still get their push.
      for (const token of user.tokens) await this._cloud.sendPush(token, { data: pushData });
    }
  }
}
