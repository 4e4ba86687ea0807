import { packMessage, unpackMessage } from "../utils/message_pack.ts";
import type { PublicConfig } from "./device.ts";
import { PlatformError, type PlatformErrorKind } from "./platform_error.ts";
import type { SharedSounds } from "./shared_sounds.ts";

/** The client's first message on a new socket. */
export interface HelloMessage {
  /** Id of this load of the client. It changes when the client reloads, but not when it reconnects. */
  page: string;
  /** Id of the browser tab, which survives reloads. */
  tab: string;
  /** Whether the user has used this client and still sees it. It then becomes active unless another one was used since. */
  takeOver: boolean;
  /** How long ago the user has last opened this client, returned to it, or touched anything in it. */
  usedMsAgo: number;
  /** Whether another client was active when this one was last connected. */
  isWaiting: boolean;
  /**
   * Whether the client has just loaded and not read any settings. Only then may the host still change settings, e.g. by
   * restoring a backup.
   */
  isNewlyLoaded: boolean;
  /** IANA name of the user's time zone. */
  timeZone: string;
  /** Numbers of the calls whose results the client still needs. The host forgets all others. */
  waiting: number[];
  /** Number of the last message from the host that has arrived. */
  seen: number;
}

/** The host's answer to the hello message. */
export interface WelcomeMessage {
  /** Id of this run of the host. */
  run: string;
  /**
   * Number of times that a client has become active in this run of the host. Has it changed, the host doesn't know this
   * client's earlier calls, as another client was active meanwhile.
   */
  activationNumber: number;
  /** Whether some messages to the client are lost, as it was disconnected for too long. It then has to reload. */
  hasMissedMessages: boolean;
  /** Time of the host's computer in epoch milliseconds, and ms by which the app's clock is ahead of it. */
  now: number;
  clockOffset: number;
  /** Number of the last event or request that the host sent before this welcome message. */
  lastSentMessageNumber: number;
  config: PublicConfig;
}

export type SerializedError = [kind: PlatformErrorKind, message: string, code: string | number | undefined];

/**
 * Name of the service that the client calls to answer a request from the host. As a call, the answer is sent again
 * after a reconnect.
 */
export const answerServiceName = "answers";

export type MessageToHost =
  | ["hello", HelloMessage]
  /** A call: number, service, method, arguments. After a reconnect it is sent again with the same number. */
  | ["call", number, string, string, unknown[]]
  /** Confirms that the results of these calls have arrived, so that the host can forget them. */
  | ["got", ...number[]]
  /** Answers a heartbeat with the number of the last received message. */
  | ["alive", number]
  /** Requests a heartbeat, to check the connection. The number is the size in bytes of a large message that follows. */
  | ["ping", number?]
  /** The device's clock was set or its time zone has changed, to this one. The host replies with a "clock" event. */
  | ["timeChanged", string];

/** Events and requests have a number: those lost on a broken connection are sent again, and each is handled once. */
export type NumberedMessage = ["event", number, string, unknown] | ["ask", number, string, unknown[]];

export type MessageToClient =
  | ["welcome", WelcomeMessage]
  /** Another client is active. This one waits for a "welcome", and can only make a few calls until then. */
  | ["elsewhere"]
  /** What a waiting client sounds. Sent after "elsewhere" and at each change. */
  | ["sounds", SharedSounds]
  | ["reply", number, true, unknown]
  | ["reply", number, false, SerializedError]
  | NumberedMessage
  /** Heartbeat. The number is the size in bytes of a large message that follows. */
  | ["beat", number?];

/**
 * Maximum size of a message. The host closes a connection that brings a larger one, and the message would be sent again
 * after each reconnect.
 */
export const maxMessageBytes = 64 * 1024 * 1024;

/** Interval at which the host sends heartbeats. */
export const heartbeatMs = 10_000;
/** After this time without a message, the connection counts as broken, even if no socket reports an error. */
export const maxConnectionSilenceMs = heartbeatMs * 2.5;
/**
 * Size from which a message is announced. While a slow phone receives it, nothing else arrives, and the connection
 * would otherwise count as broken.
 */
export const minAnnouncedMessageBytes = 1024 * 1024;
/** Returns the additional time for receiving a large message, at 200 kB a second. */
export const estimateTransferMs = (bytes: number) => bytes / 200;

export const encodeMessage = (message: MessageToHost | MessageToClient): Uint8Array<ArrayBuffer> =>
  packMessage(message);
export const decodeMessage = unpackMessage;

export function serializeError(error: unknown): SerializedError {
  if (error instanceof PlatformError) return [error.kind, error.message, error.code];
  return ["other", error instanceof Error ? error.message : String(error), undefined];
}

export const deserializeError = ([kind, message, code]: SerializedError) => new PlatformError(kind, message, code);
