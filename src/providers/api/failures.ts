import { platform } from "../../platform/platform.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { errorText, withoutSecrets } from "../../utils/log.ts";

/** Longest reply for one call of the game. */
export const replyLimitMs = 15_000;

/** One line for the error log that the player can open. */
export type Recorder = (title: string, details: string) => void;

/** A failure as it may be shown and sent. Secrets go before anything is cut, or half a key could stay. */
export function describe(error: unknown) {
  return {
    text: withoutSecrets(errorText(error)),
    trace: withoutSecrets((error instanceof Error && error.stack) || ""),
  };
}

/**
 * Reads only a reply that has this key. While the game is being updated it answers without any of what was asked, and
 * that must not pass for "there is none".
 */
export const telling =
  <T>(key: string, read: (reply: JsonObject) => T) =>
  (reply: JsonObject): T => {
    if (reply.get(key) === undefined) throw new Error(`The reply says nothing of "${key}"`);
    return read(reply);
  };

/** Usage figures take no longer texts. */
export const short = (text: string) => text.slice(0, 99);
export const readable = (text: string) => text.slice(0, 300);

export const runningVersion = () => `${platform().config.version}a`;
