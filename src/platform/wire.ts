import { Packr } from "msgpackr";
import type { PublicConfig } from "./device.ts";
import { type FailureKind, PlatformError } from "./platform_error.ts";

/** What a page says of itself when its socket opens. */
export interface Hello {
  token: string;
  /** New at each load of the page: a reconnect goes on under the same one. */
  page: string;
  /** The browser tab: its next load takes over without asking. */
  tab: string;
  /** The player said: use it here. */
  takeOver: boolean;
  timeZone: string;
}

export interface Welcome {
  /** New at each start of the host. */
  run: string;
  clockOffset: number;
  config: PublicConfig;
}

export type SentError = [kind: FailureKind, message: string, code: string | number | undefined];

export type ToHost =
  | ["hello", Hello]
  /** Calls are numbered by the page and sent again under their old number after a reconnect. */
  | ["call", number, string, string, unknown[]]
  /** The reply arrived: the host may forget it. */
  | ["got", number]
  | ["answer", number, true, unknown]
  | ["answer", number, false, SentError];

export type ToPage =
  | ["welcome", Welcome]
  | ["refused", "token" | "elsewhere"]
  | ["reply", number, true, unknown]
  | ["reply", number, false, SentError]
  | ["event", string, unknown]
  | ["ask", number, string, unknown[]]
  /** Nothing new; the line is alive. */
  | ["beat"];

export const beatMs = 10_000;

const packr = new Packr({ useRecords: false, moreTypes: true });

export const pack = (frame: ToHost | ToPage): Uint8Array => packr.pack(frame);
export const unpack = (bytes: Uint8Array): unknown => packr.unpack(bytes);

export function toSent(error: unknown): SentError {
  if (error instanceof PlatformError) return [error.kind, error.message, error.code];
  return ["other", error instanceof Error ? error.message : String(error), undefined];
}

export const fromSent = ([kind, message, code]: SentError) => new PlatformError(kind, message, code);
