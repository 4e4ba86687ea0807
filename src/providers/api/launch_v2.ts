import { hasErrorKind } from "../../platform/platform_error.ts";
import { analytics } from "../../services/analytics.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { keepOutOfLogs, log, redactSecrets } from "../../utils/log.ts";
import { ApiError, unusableResponseMessage } from "./api_error.ts";
import {
  getAnalyticsAppVersion,
  getRedactedErrorDetails,
  type LogApiErrorFunction,
  truncateForAnalytics,
  truncateForErrorLog,
} from "./failures.ts";
import { type UnparsedZendraResponse, ZendraV2 } from "./zendra_v2.ts";

export interface ApiCall_v2<T> {
  /** Sends the request through this API client. */
  apiCall: (client: ZendraV2) => Promise<UnparsedZendraResponse<T>>;
  /** Whether the call goes to the front of the queue, as the user is waiting for it. */
  isQueuedAtFront?: boolean;
}

/**
 * Sends a version 2 request once. Returns the parsed record, an `ApiError`, or null if the game refused the request
 * without giving a reason.
 */
export async function launchApiCall_v2<T>(
  { apiCall }: ApiCall_v2<T>,
  key: string,
  recordError: LogApiErrorFunction,
): Promise<T | null | ApiError> {
  if (key === "") return new ApiError({ errorId: 999 });
  keepOutOfLogs(key.trim());
  let status: number | undefined;
  try {
    const reply = await apiCall(new ZendraV2(key));
    status = reply.status;
    const json = readJsonObject(reply.text);
    if (json.hasValue("error")) {
      const error = json.object("error");
      return reportAndCreateGameError(error.int("code", 0), redactSecrets(error.text("error")), status, recordError);
    }
    return status >= 200 && status < 300 ? reply.convertJsonToRecord(json) : null;
  } catch (error) {
    return reportAndCreateRequestError(error, status, recordError);
  }
}

/** Reports and returns the error that the game has sent as its response. */
function reportAndCreateGameError(
  errorId: number,
  gameMessage: string,
  status: number,
  recordError: LogApiErrorFunction,
): ApiError {
  log(`ZENDRA API v2 ERROR: [${gameMessage}]`);
  analytics.logEvent("api_status_error", { status_code: status, response_body: gameMessage });
  recordError(`Zendra Api Error: ${errorId}`, truncateForErrorLog(gameMessage));
  const kuvoErrorDetails = `ZENDRA API ERROR\n[${truncateForErrorLog(gameMessage)}]`;
  return new ApiError({ errorId, zendraErrorDetails: gameMessage, kuvoErrorDetails });
}

/** Reports and returns the error for a failed request or an unreadable response. */
function reportAndCreateRequestError(
  error: unknown,
  status: number | undefined,
  recordError: LogApiErrorFunction,
): ApiError {
  const { text, trace } = getRedactedErrorDetails(error);
  if (hasErrorKind(error, "timeout")) {
    log(`ZENDRA API v2 TIMED OUT: ${text}, trace: ${trace}`);
    recordError(`Zendra Timed Out: ${text}`, trace);
    return new ApiError({ errorId: 100 });
  }
  log(`API v2 Kuvo CALL ERROR: [${text}], trace: ${trace}`);
  analytics.logEvent("api_v2_call_error", { error: `${getAnalyticsAppVersion()}: ${truncateForAnalytics(text)}` });
  recordError(
    `HTTP Connection Crash: ${status === undefined ? "no reply" : `status ${status}`}`,
    truncateForErrorLog(text),
  );
  const zendraErrorDetails = status === undefined ? "" : unusableResponseMessage;
  return new ApiError({ zendraErrorDetails, kuvoErrorDetails: `API CALL ERROR\n[${truncateForErrorLog(text)}]` });
}
