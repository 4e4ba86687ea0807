import {
  FFScouterCheckKeyResponse,
  FFScouterErrorResponse,
  FFScouterFlightsResponse,
  FFScouterRegisterResponse,
  ffScouterActivityFromJson,
  ffScouterStatsFromJson,
} from "../../models/ffscouter/replies.ts";
import { type FFScouterFilters, ffScouterTargetsFromJson } from "../../models/ffscouter/targets.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { askSite } from "../../services/outside_site.ts";
import { asObject, JsonError, readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, keepOutOfLogs, log, withoutSecrets } from "../../utils/log.ts";

/** `errorCode` is the service's own; without an answer there is none. */
export type FFScouterResult<T> =
  { success: true; data: T } | { success: false; errorMessage: string; errorCode: number | null };

/** The service's error codes. In a reply to a registration the first says that the game doesn't know the key. */
export const errorCodes = { keyNotRegistered: 6, tooManyAttempts: 7, alreadyRegistered: 8 } as const;
export const mostIds = 205;

const failed = (errorMessage: string, errorCode: number | null = null) =>
  ({ success: false, errorMessage, errorCode }) as const;

interface Request<T> {
  key: string;
  path: string;
  /** What a GET adds to the key. */
  query?: Record<string, string | number>;
  /** Makes it a POST. */
  body?: string;
  seconds?: number;
  /** Throws when the reply isn't what the service should send. */
  read(body: string): T;
}

const escaped = (value: string | number) => encodeURIComponent(value).replaceAll("%2C", ",");

function pathOf({ key, path, query, body }: Request<unknown>): string {
  const fields = Object.entries({ key, ...query }).map(([name, value]) => `${name}=${escaped(value)}`);
  return `/api/v1${path}${body === undefined ? `?${fields.join("&")}` : ""}`;
}

/** Asks once and never throws. No text that comes of it holds a key, whoever wrote it. */
async function ask<T>(name: string, request: Request<T>): Promise<FFScouterResult<T>> {
  const { key, body, seconds = 20, read } = request;
  keepOutOfLogs(key);
  try {
    const headers = body === undefined ? undefined : { "Content-Type": "application/json" };
    const { status, text } = await askSite("ffscouter", pathOf(request), { body, headers, totalMs: seconds * 1000 });
    // With status 200, too: read as an answer it would say that the service knows nothing, or has taken a key.
    const isRefused = status !== 200 || asObject(readJson(text))?.get("error") != null;
    if (!isRefused) return { success: true, data: read(text) };
    const { error, code } = FFScouterErrorResponse.fromJson(readJsonObject(text));
    return failed(withoutSecrets(error ?? "Unknown error"), code);
  } catch (error) {
    if (isFailure(error, "timeout")) return failed("Request timed out, please try again");
    const reason = withoutSecrets(errorText(error));
    log(`FFScouterComm.${name} error: ${reason}`);
    logErrorToCrashlytics(`FFScouter ${name} error: ${reason}`, error);
    return failed(
      error instanceof JsonError ? "FFScouter gave no usable answer" : `Error contacting FFScouter: ${reason}`,
    );
  }
}

const activity = (key: string, path: string, query: Record<string, number>) => ({
  key,
  path: `/activity/${path}`,
  query,
  read: (body: string) => ffScouterActivityFromJson(readJsonObject(body)),
});

/** A preset chooses by itself. */
function searchQuery({ preset, limit, ...own }: FFScouterFilters): Record<string, string | number> {
  if (preset) return { preset, limit };
  return {
    minlevel: own.minLevel,
    maxlevel: own.maxLevel,
    inactiveonly: Number(own.inactiveOnly),
    minff: own.minFf.toFixed(2),
    maxff: own.maxFf.toFixed(2),
    factionless: Number(own.factionless),
    limit,
  };
}

/** The battle-score service's addresses. Whoever calls them has asked `mayAskFFScouter`. */
export const FFScouterComm = {
  /** How strong up to 205 players are; a row says itself whom it is about. */
  async getStats(key: string, ids: readonly number[], { seconds = 20 } = {}) {
    if (ids.length < 1 || ids.length > mostIds) return failed(`Target list must contain between 1 and ${mostIds} IDs`);
    const read = (body: string) => ffScouterStatsFromJson(readJson(body));
    return ask("getStats", { key, path: "/get-stats", query: { targets: ids.join(",") }, seconds, read });
  },

  /** Times in seconds since the epoch. */
  getActivityPlayer: (key: string, playerId: number, start: number, end: number) =>
    ask("getActivityPlayer", activity(key, "player", { target: playerId, start, end, bucket: 900 })),
  getActivityFaction: (key: string, factionId: number, start: number, end: number) =>
    ask("getActivityFaction", activity(key, "faction", { faction_id: factionId, start, end, bucket: 3600 })),

  getPlayerFlights(key: string, playerId: number) {
    const read = (body: string) => FFScouterFlightsResponse.fromJson(readJsonObject(body));
    return ask("getPlayerFlights", { key, path: "/player-flights", query: { target: playerId }, seconds: 15, read });
  },

  /** Whom to attack; null when the reply has no list. */
  getTargets(key: string, filters: FFScouterFilters) {
    const read = (body: string) => ffScouterTargetsFromJson(readJsonObject(body));
    return ask("getTargets", { key, path: "/get-targets", query: searchQuery(filters), read });
  },

  checkKey(key: string) {
    const read = (body: string) => FFScouterCheckKeyResponse.fromJson(readJsonObject(body));
    return ask("checkKey", { key, path: "/check-key", seconds: 15, read });
  },

  /** Only for a player who has agreed to the service's data policy: the request says so. */
  registerKey(key: string) {
    const read = (body: string) => FFScouterRegisterResponse.fromJson(readJsonObject(body));
    const sent = writeJson({ key, agree_to_data_policy: true, signup_source: "ZendraKuvo" });
    return ask("registerKey", { key, path: "/register", body: sent, read });
  },
};
