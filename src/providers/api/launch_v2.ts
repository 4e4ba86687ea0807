import { isFailure } from "../../platform/platform_error.ts";
import { analytics } from "../../services/analytics.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { keepOutOfLogs, log, withoutSecrets } from "../../utils/log.ts";
import { ApiError, unusableReply } from "./api_error.ts";
import { describe, type Recorder, readable, runningVersion, short } from "./failures.ts";
import { type ZendraReply, ZendraV2 } from "./zendra_v2.ts";

export interface ApiCall_v2<T> {
  /** Sends one request. */
  apiCall: (client: ZendraV2) => Promise<ZendraReply<T>>;
  isUrgent?: boolean;
}

/** Asks the game once. Gives the reply's record, nothing for a refused request without a reason, or a coded error. */
export async function launchApiCall_v2<T>(
  { apiCall }: ApiCall_v2<T>,
  key: string,
  record: Recorder,
): Promise<T | null | ApiError> {
  if (key === "") return new ApiError({ errorId: 999 });
  keepOutOfLogs(key.trim());
  let status: number | undefined;
  try {
    const reply = await apiCall(new ZendraV2(key));
    status = reply.status;
    const json = readJsonObject(reply.text);
    if (json.has("error")) {
      const error = json.object("error");
      return gameError(error.int("code", 0), withoutSecrets(error.text("error")), status, record);
    }
    return status >= 200 && status < 300 ? reply.read(json) : null;
  } catch (error) {
    return failure(error, status, record);
  }
}

function gameError(errorId: number, said: string, status: number, record: Recorder): ApiError {
  log(`ZENDRA API v2 ERROR: [${said}]`);
  analytics.event("api_status_error", { status_code: status, response_body: said });
  record(`Zendra Api Error: ${errorId}`, readable(said));
  const kuvoErrorDetails = `ZENDRA API ERROR\n[${readable(said)}]`;
  return new ApiError({ errorId, zendraErrorDetails: said, kuvoErrorDetails });
}

function failure(error: unknown, status: number | undefined, record: Recorder): ApiError {
  const { text, trace } = describe(error);
  if (isFailure(error, "timeout")) {
    log(`ZENDRA API v2 TIMED OUT: ${text}, trace: ${trace}`);
    record(`Zendra Timed Out: ${text}`, trace);
    return new ApiError({ errorId: 100 });
  }
  log(`API v2 Kuvo CALL ERROR: [${text}], trace: ${trace}`);
  analytics.event("api_v2_call_error", { error: `${runningVersion()}: ${short(text)}` });
  record(`HTTP Connection Crash: ${status === undefined ? "no reply" : `status ${status}`}`, readable(text));
  const zendraErrorDetails = status === undefined ? "" : unusableReply;
  return new ApiError({ zendraErrorDetails, kuvoErrorDetails: `API CALL ERROR\n[${readable(text)}]` });
}
