import { platform } from "../../platform/platform.ts";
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

/** Usage figures take no longer texts. */
export const short = (text: string) => text.slice(0, 99);
export const readable = (text: string) => text.slice(0, 300);

export const runningVersion = () => `${platform().config.version}a`;
