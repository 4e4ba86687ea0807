import { platform } from "../../platform/platform.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { errorText, redactSecrets } from "../../utils/log.ts";

/** Maximum time for one request to the game, including its response. */
export const requestTimeoutMs = 15_000;

/** Adds an entry to the API error log, which the user can open. */
export type LogApiErrorFunction = (title: string, details: string) => void;

/**
 * Returns an error's message and stack trace without secrets. Secrets have to be removed before a text is cut, as half
 * an API key wouldn't be recognised.
 */
export function getRedactedErrorDetails(error: unknown) {
  return {
    text: redactSecrets(errorText(error)),
    trace: redactSecrets((error instanceof Error && error.stack) || ""),
  };
}

/**
 * Returns a parser that throws if the response lacks this key. During an update of the game, responses lack the
 * requested data, which must not be mistaken for "there is none".
 */
export const createParserRequiringField =
  <T>(key: string, parseResponse: (reply: JsonObject) => T) =>
  (reply: JsonObject): T => {
    if (reply.get(key) === undefined) throw new Error(`The reply says nothing of "${key}"`);
    return parseResponse(reply);
  };

/** Cuts a text to the maximum length of an analytics value. */
export const truncateForAnalytics = (text: string) => text.slice(0, 99);
export const truncateForErrorLog = (text: string) => text.slice(0, 300);

/** Returns the app's version as analytics expects it, followed by the letter "a". */
export const getAnalyticsAppVersion = () => `${platform().config.version}a`;
