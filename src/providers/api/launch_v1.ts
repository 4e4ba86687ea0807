import { decodeReplyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { analytics } from "../../services/analytics.ts";
import { JsonObject, type JsonValue, readJson, writeJson } from "../../utils/exact_json.ts";
import { keepOutOfLogs, log, redactSecrets } from "../../utils/log.ts";
import { ApiError, unusableResponseMessage } from "./api_error.ts";
import {
  getAnalyticsAppVersion,
  getRedactedErrorDetails,
  type LogApiErrorFunction,
  requestTimeoutMs,
  truncateForAnalytics,
  truncateForErrorLog,
} from "./failures.ts";
import { type ApiSelection_v1, requestPathsV1 } from "./selections.ts";

export interface ApiCall_v1 {
  apiSelection: ApiSelection_v1;
  /** The id in the request's path, in digits. Empty for the user's own data. */
  prefix?: string;
  /** Maximum number of entries in the response. */
  limit?: number;
  /** Time of the oldest entry in the response, in epoch seconds. */
  from?: number | null;
  /** API key to use instead of the user's. */
  forcedApiKey?: string;
  /** Whether the call goes to the front of the queue, as the user is waiting for it or an alarm depends on it. */
  isQueuedAtFront?: boolean;
}

function createRequestUrl({ apiSelection, prefix = "", limit = 100, from = null }: ApiCall_v1, key: string) {
  const query = requestPathsV1[apiSelection].replace("#", prefix);
  const fromParameter = from === null ? "" : `&from=${from}`;
  return `${platform().config.gameApi}/${query}&key=${encodeURIComponent(key)}&comment=Kuvo-App&limit=${limit}${fromParameter}`;
}

/**
 * Sends a version 1 request once. Returns the decoded JSON or an `ApiError`, and never throws. A failed request is
 * added to the API error log.
 */
export async function launchApiCall_v1(
  call: ApiCall_v1,
  playerKey: string,
  recordError: LogApiErrorFunction,
): Promise<JsonValue | ApiError> {
  const key = (call.forcedApiKey || playerKey).trim();
  if (key === "") return new ApiError({ errorId: 999 });
  // Rejects ids with other characters than digits, which could make the request return different data of the user.
  // Ids also come from imported lists and web pages.
  if (!/^\d*$/.test(call.prefix ?? "")) return new ApiError({ errorId: 6 });
  keepOutOfLogs(key);

  try {
    const reply = await platform().http.request({
      url: createRequestUrl(call, key),
      headers: { "source-app": "zendra-kuvo" },
      timeoutMs: requestTimeoutMs,
    });
    const text = decodeReplyText(reply);
    let value: JsonValue;
    try {
      value = readJson(text);
    } catch (error) {
      return reportAndCreateParseError(error, redactSecrets(text), recordError);
    }
    if (isEmptyJson(value) || reply.status !== 200) {
      return reportAndCreateBadResponseError(
        reply.status,
        redactSecrets(text),
        redactSecrets(writeJson(value)),
        recordError,
      );
    }
    if (!(value instanceof JsonObject && value.hasValue("error"))) return value;
    const error = value.object("error");
    const errorId = error.int("code");
    const zendraErrorDetails = redactSecrets(error.text("error"));
    recordError(`Zendra Error Code: ${errorId}`, zendraErrorDetails);
    return new ApiError({ errorId, zendraErrorDetails });
  } catch (error) {
    if (hasErrorKind(error, "timeout")) {
      recordError("Zendra Timed Out", "Connection Timed Out");
      return new ApiError({ errorId: 100 });
    }
    const { text } = getRedactedErrorDetails(error);
    log(`API CALL ERROR: [${text}]`);
    analytics.logEvent("api_call_error", { error: `${getAnalyticsAppVersion()}: ${truncateForAnalytics(text)}` });
    recordError("HTTP Connection Crash", truncateForErrorLog(text));
    return new ApiError({ kuvoErrorDetails: `API CALL ERROR\n[${truncateForErrorLog(text)}]` });
  }
}

function isEmptyJson(value: JsonValue): boolean {
  if (value instanceof JsonObject) return value.size === 0;
  if (Array.isArray(value) || typeof value === "string") return value.length === 0;
  throw new Error("The reply is neither an object nor a list nor a text");
}

/** Reports and returns the error for a response that has no data or a status other than 200. */
function reportAndCreateBadResponseError(
  status: number,
  body: string,
  value: string,
  recordError: LogApiErrorFunction,
): ApiError {
  log(`Api code ${status}: ${body}`);
  analytics.logEvent("api_status_error", { status_code: status, response_body: truncateForAnalytics(value) });
  const code = /"code":\s*([^,}]*)/.exec(body)?.[1]?.trim() ?? "";
  recordError(`HTTP Error Code: ${status}`, truncateForErrorLog(body));
  return new ApiError({
    errorId: /^-?\d+$/.test(code) ? Number(code) : 0,
    zendraErrorDetails: unusableResponseMessage,
    kuvoErrorDetails: `API STATUS ERROR\n[${status}: ${truncateForErrorLog(body)}]`,
  });
}

/** Reports and returns the error for a response that isn't valid JSON. */
function reportAndCreateParseError(error: unknown, body: string, recordError: LogApiErrorFunction): ApiError {
  const { text, trace } = getRedactedErrorDetails(error);
  log(`API REPLY ERROR [${text}]`);
  analytics.logEvent("api_reply_error", { error: `${getAnalyticsAppVersion()} ${truncateForAnalytics(text)}` });
  recordError(text, trace);
  const errorDetails =
    truncateForErrorLog(body) ||
    "Zendra API is returning empty information, please try again in a while. You can check if there are issues with " +
      `the API directly in Zendra, by visiting ${platform().config.gameApi} and trying a request with your API key`;
  return new ApiError({
    zendraErrorDetails: unusableResponseMessage,
    kuvoErrorDetails: `API REPLY ERROR\n[Reply: ${errorDetails}]`,
  });
}
