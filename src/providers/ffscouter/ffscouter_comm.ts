import { FFScouterPlayerStats } from "../../models/ffscouter/player_stats.ts";
import { int, listOf, maybe, record, text } from "../../models/record.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { replyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure, PlatformError } from "../../platform/platform_error.ts";
import { JsonError, readJson, readJsonObject } from "../../utils/exact_json.ts";
import { errorText, keepOutOfLogs, log, withoutSecrets } from "../../utils/log.ts";

/** `errorCode` is the service's own; without an answer there is none. */
export type FFScouterResult<T> =
  { success: true; data: T } | { success: false; errorMessage: string; errorCode: number | null };

/** The service doesn't know the key. */
export const keyNotRegistered = 6;
export const mostIds = 205;

const Refusal = record({ code: maybe(int), error: maybe(text) });
const Rows = listOf(FFScouterPlayerStats);

const failed = (errorMessage: string, errorCode: number | null = null) =>
  ({ success: false, errorMessage, errorCode }) as const;

interface Request<T> {
  /** The operation, for log and reports. */
  name: string;
  path: string;
  key: string;
  query?: Record<string, string | number>;
  seconds: number;
  /** Throws when the reply isn't what the service should send. */
  read(body: string): T;
}

/** Asks once and never throws. No text that comes of it holds a key, whoever wrote it. */
async function ask<T>({ name, path, key, query, seconds, read }: Request<T>): Promise<FFScouterResult<T>> {
  keepOutOfLogs(key);
  try {
    const base = platform().config.services.ffscouter;
    if (!base) throw new PlatformError("notConfigured", "it has no address in the configuration");
    const fields = Object.entries({ key, ...query }).map(([field, value]) => `${field}=${escaped(value)}`);
    const reply = await platform().http.request({
      url: `${base}/api/v1${path}?${fields.join("&")}`,
      totalMs: seconds * 1000,
    });
    const body = replyText(reply);
    if (reply.status === 200) return { success: true, data: read(body) };
    const { error, code } = Refusal.fromJson(readJsonObject(body));
    return failed(withoutSecrets(error ?? "Unknown error"), code);
  } catch (error) {
    if (isFailure(error, "timeout")) return failed("Request timed out, please try again");
    const reason = withoutSecrets(errorText(error));
    log(`FFScouterComm.${name} error: ${reason}`);
    logErrorToCrashlytics(`FFScouter ${name} error: ${reason}`, error);
    return failed(`Error contacting FFScouter: ${reason}`);
  }
}

const escaped = (value: string | number) => encodeURIComponent(value).replaceAll("%2C", ",");

/** The battle-score service's addresses. Whoever calls them has asked `mayAskFFScouter`. */
export const FFScouterComm = {
  /** Strength of up to 205 players; a row says itself whom it is about. */
  async getStats(key: string, ids: readonly number[], seconds = 20): Promise<FFScouterResult<FFScouterPlayerStats[]>> {
    if (ids.length < 1 || ids.length > mostIds) return failed(`Target list must contain between 1 and ${mostIds} IDs`);
    return ask({
      name: "getStats",
      path: "/get-stats",
      key,
      query: { targets: ids.join(",") },
      seconds,
      read(body) {
        const rows = Rows.read(readJson(body));
        if (!rows) throw new JsonError("not a list of players");
        return rows;
      },
    });
  },
};
