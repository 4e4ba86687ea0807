import { packMessage, unpackMessage } from "../utils/message_pack.ts";
import type { PublicConfig } from "./device.ts";
import { type FailureKind, PlatformError } from "./platform_error.ts";

/** What a page says of itself when its socket opens. */
export interface Hello {
  /** New at each load of the page: a reconnect goes on under the same one. */
  page: string;
  /** The browser tab: its next load takes over without asking. */
  tab: string;
  /** The player said: use it here. */
  takeOver: boolean;
  /** It has read nothing yet, unlike one that connects again: its settings may still change under it. */
  begins: boolean;
  /** The player has just opened this page or come back to it, unlike one that loads or connects again by itself. */
  opened: boolean;
  timeZone: string;
  /** Numbers of the calls whose replies it still wants; the host forgets all others. */
  waiting: number[];
  /** The last thing that the host told it and that arrived. */
  seen: number;
}

export interface Welcome {
  /** New at each start of the host. */
  run: string;
  /** False: the host knows nothing of what this page did before. */
  resumed: boolean;
  /** The page was away for so long that some of what it was told is lost. */
  missed: boolean;
  /** The host's machine time, and how far the app's clock runs ahead of it. */
  now: number;
  clockOffset: number;
  /** The last thing that the page was told until now. What still comes of it is older than this. */
  told: number;
  config: PublicConfig;
}

export type SentError = [kind: FailureKind, message: string, code: string | number | undefined];

/** What the page calls to answer a question of the host, as a call of this service: so an answer can't get lost. */
export const answers = "answers";

export type ToHost =
  | ["hello", Hello]
  /** Calls are numbered by the page and sent again under their old number after a reconnect. */
  | ["call", number, string, string, unknown[]]
  /** These replies arrived: the host may forget them. */
  | ["got", ...number[]]
  /**
   * Answers a beat, with the number of the last thing told, and how many milliseconds ago the player last did something
   * on the page; null: it isn't in front.
   */
  | ["alive", number, number | null]
  /** Asks for a beat, to see whether the line still works. With a size: a message of so many bytes comes next. */
  | ["ping", number?];

/** What the host tells is numbered too: whatever a dead line swallowed comes again, once. */
export type Told = ["event", number, string, unknown] | ["ask", number, string, unknown[]];

export type ToPage =
  | ["welcome", Welcome]
  /** Another page has the app. */
  | ["elsewhere"]
  | ["reply", number, true, unknown]
  | ["reply", number, false, SentError]
  | Told
  /** The line works. With a size: a message of so many bytes comes next. */
  | ["beat", number?];

/** The host ends a line that brings more in one message; on the next line it would come again. */
export const mostMessageBytes = 64 * 1024 * 1024;

export const beatMs = 10_000;
/** Silence for that long: the line is dead, though no socket said so. */
export const silenceMs = beatMs * 2.5;
/** Larger messages are announced: on a phone's line nothing else arrives until they are there, and it isn't dead. */
export const largeBytes = 1024 * 1024;
/** So much longer the silence may last for them: a phone's slow line brings 200 kB a second. */
export const onItsWayMs = (bytes: number) => bytes / 200;

export const pack = (frame: ToHost | ToPage): Uint8Array<ArrayBuffer> => packMessage(frame);
export const unpack = unpackMessage;

export function toSent(error: unknown): SentError {
  if (error instanceof PlatformError) return [error.kind, error.message, error.code];
  return ["other", error instanceof Error ? error.message : String(error), undefined];
}

export const fromSent = ([kind, message, code]: SentError) => new PlatformError(kind, message, code);
