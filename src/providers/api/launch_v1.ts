import { replyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { analytics } from "../../services/analytics.ts";
import { JsonObject, type JsonValue, readJson, writeJson } from "../../utils/exact_json.ts";
import { keepOutOfLogs, log, withoutSecrets } from "../../utils/log.ts";
import { ApiError, unusableReply } from "./api_error.ts";
import { describe, type Recorder, readable, replyLimitMs, runningVersion, short } from "./failures.ts";
import { type ApiSelection_v1, selections } from "./selections.ts";

export interface ApiCall_v1 {
  apiSelection: ApiSelection_v1;
  /** The id in the path: digits, or empty for the player's own. */
  prefix?: string;
  limit?: number;
  from?: number | null;
  /** In place of the player's key. */
  forcedApiKey?: string;
  isUrgent?: boolean;
}

function addressOf({ apiSelection, prefix = "", limit = 100, from = null }: ApiCall_v1, key: string) {
  const query = selections[apiSelection].replace("#", prefix);
  const start = from === null ? "" : `&from=${from}`;
  return `${platform().config.gameApi}/${query}&key=${encodeURIComponent(key)}&comment=Kuvo-App&limit=${limit}${start}`;
}

/** Asks the game once. Gives the decoded reply or a coded error, and never fails; each failure is recorded once. */
export async function launchApiCall_v1(
  call: ApiCall_v1,
  playerKey: string,
  record: Recorder,
): Promise<JsonValue | ApiError> {
  const key = (call.forcedApiKey || playerKey).trim();
  if (key === "") return new ApiError({ errorId: 999 });
  // Ids also come from imported lists and pages; anything but digits would change what the player's key asks for.
  if (!/^\d*$/.test(call.prefix ?? "")) return new ApiError({ errorId: 6 });
  keepOutOfLogs(key);

  try {
    const reply = await platform().http.request({
      url: addressOf(call, key),
      headers: { "source-app": "zendra-kuvo" },
      totalMs: replyLimitMs,
    });
    const text = replyText(reply);
    let value: JsonValue;
    try {
      value = readJson(text);
    } catch (error) {
      return unreadable(error, withoutSecrets(text), record);
    }
    if (isEmpty(value) || reply.status !== 200) {
      return statusFailure(reply.status, withoutSecrets(text), withoutSecrets(writeJson(value)), record);
    }
    if (!(value instanceof JsonObject && value.has("error"))) return value;
    const error = value.object("error");
    const errorId = error.int("code");
    const zendraErrorDetails = withoutSecrets(error.text("error"));
    record(`Zendra Error Code: ${errorId}`, zendraErrorDetails);
    return new ApiError({ errorId, zendraErrorDetails });
  } catch (error) {
    if (isFailure(error, "timeout")) {
      record("Zendra Timed Out", "Connection Timed Out");
      return new ApiError({ errorId: 100 });
    }
    const { text } = describe(error);
    log(`API CALL ERROR: [${text}]`);
    analytics.event("api_call_error", { error: `${runningVersion()}: ${short(text)}` });
    record("HTTP Connection Crash", readable(text));
    return new ApiError({ kuvoErrorDetails: `API CALL ERROR\n[${readable(text)}]` });
  }
}

function isEmpty(value: JsonValue): boolean {
  if (value instanceof JsonObject) return value.size === 0;
  if (Array.isArray(value) || typeof value === "string") return value.length === 0;
  throw new Error("The reply is neither an object nor a list nor a text");
}

function statusFailure(status: number, body: string, value: string, record: Recorder): ApiError {
  log(`Api code ${status}: ${body}`);
  analytics.event("api_status_error", { status_code: status, response_body: short(value) });
  const code = /"code":\s*([^,}]*)/.exec(body)?.[1]?.trim() ?? "";
  record(`HTTP Error Code: ${status}`, readable(body));
  return new ApiError({
    errorId: /^-?\d+$/.test(code) ? Number(code) : 0,
    zendraErrorDetails: unusableReply,
    kuvoErrorDetails: `API STATUS ERROR\n[${status}: ${readable(body)}]`,
  });
}

function unreadable(error: unknown, body: string, record: Recorder): ApiError {
  const { text, trace } = describe(error);
  log(`API REPLY ERROR [${text}]`);
  analytics.event("api_reply_error", { error: `${runningVersion()} ${short(text)}` });
  record(text, trace);
  const shown =
    readable(body) ||
    "Zendra API is returning empty information, please try again in a while. You can check if there are issues with " +
      `the API directly in Zendra, by visiting ${platform().config.gameApi} and trying a request with your API key`;
  return new ApiError({ zendraErrorDetails: unusableReply, kuvoErrorDetails: `API REPLY ERROR\n[Reply: ${shown}]` });
}
