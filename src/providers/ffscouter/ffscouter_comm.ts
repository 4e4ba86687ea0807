import {
  FFScouterCheckKeyResponse,
  FFScouterErrorResponse,
  FFScouterFlightsResponse,
  FFScouterRegisterResponse,
  ffScouterActivityFromJson,
  ffScouterStatsFromJson,
} from "../../models/ffscouter/responses.ts";
import { type FFScouterFilters, ffScouterTargetsFromJson } from "../../models/ffscouter/targets.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { requestService } from "../../services/outside_service.ts";
import { JsonError, objectOrUndefined, readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, keepOutOfLogs, log, redactSecrets } from "../../utils/log.ts";

/** The result of a request. `errorCode` is the service's own code, or null if the service sent none. */
export type FFScouterResult<T> =
  { success: true; data: T } | { success: false; errorMessage: string; errorCode: number | null };

/**
 * Error codes of the service. In response to a registration, `keyNotRegistered` means that the game doesn't know the
 * API key.
 */
export const ffScouterErrorCodeByName = { keyNotRegistered: 6, tooManyAttempts: 7, alreadyRegistered: 8 } as const;
export const maxIdsPerRequest = 205;

const createFailure = (errorMessage: string, errorCode: number | null = null) =>
  ({ success: false, errorMessage, errorCode }) as const;

interface FFScouterRequest<T> {
  apiKey: string;
  path: string;
  /** Parameters of a GET request, besides the API key. */
  query?: Record<string, string | number>;
  /** Body of a POST request. Without a body, a GET request is sent. */
  body?: string;
  timeoutSeconds?: number;
  /** Parses the response. Throws if it isn't what the service should send. */
  parseResponse(body: string): T;
}

const escapeParameter = (value: string | number) => encodeURIComponent(value).replaceAll("%2C", ",");

function createPath({ apiKey: key, path, query, body }: FFScouterRequest<unknown>): string {
  const fields = Object.entries({ key, ...query }).map(([name, value]) => `${name}=${escapeParameter(value)}`);
  return `/api/v1${path}${body === undefined ? `?${fields.join("&")}` : ""}`;
}

/**
 * Sends a request once and never throws. API keys are removed from all error texts, even if the service itself repeats
 * them.
 */
async function sendRequest<T>(name: string, request: FFScouterRequest<T>): Promise<FFScouterResult<T>> {
  const { apiKey: key, body, timeoutSeconds: seconds = 20, parseResponse } = request;
  keepOutOfLogs(key);
  try {
    const headers = body === undefined ? undefined : { "Content-Type": "application/json" };
    const { status, text } = await requestService("ffscouter", createPath(request), {
      body,
      headers,
      timeoutMs: seconds * 1000,
    });
    // Detects errors that the service sends with status 200. Parsed as data, they would mean that the service knows
    // nothing or has accepted a key.
    const hasError = status !== 200 || objectOrUndefined(readJson(text))?.get("error") != null;
    if (!hasError) return { success: true, data: parseResponse(text) };
    const { error, code } = FFScouterErrorResponse.fromJson(readJsonObject(text));
    return createFailure(redactSecrets(error ?? "Unknown error"), code);
  } catch (error) {
    if (hasErrorKind(error, "timeout")) return createFailure("Request timed out, please try again");
    const reason = redactSecrets(errorText(error));
    log(`FFScouterComm.${name} error: ${reason}`);
    logErrorToCrashlytics(`FFScouter ${name} error: ${reason}`, error);
    return createFailure(
      error instanceof JsonError ? "FFScouter gave no usable answer" : `Error contacting FFScouter: ${reason}`,
    );
  }
}

const createPlayerOrFactionActivityRequest = (key: string, path: string, query: Record<string, number>) => ({
  apiKey: key,
  path: `/activity/${path}`,
  query,
  parseResponse: (body: string) => ffScouterActivityFromJson(readJsonObject(body)),
});

/** Returns the parameters of a search. A preset replaces all other filters. */
function createTargetSearchParameters({
  preset,
  limit,
  ...filters
}: FFScouterFilters): Record<string, string | number> {
  if (preset) return { preset, limit };
  return {
    minlevel: filters.minLevel,
    maxlevel: filters.maxLevel,
    inactiveonly: Number(filters.inactiveOnly),
    minff: filters.minFf.toFixed(2),
    maxff: filters.maxFf.toFixed(2),
    factionless: Number(filters.factionless),
    limit,
  };
}

/**
 * Requests to FFScouter, a service that estimates how strong players are. Callers have to check `canUseFFScouter`
 * first.
 */
export const FFScouterComm = {
  /** Fetches the estimated strength of up to 205 players. Each entry of the result contains its player's id. */
  async getStats(key: string, ids: readonly number[], { seconds: timeoutSeconds = 20 } = {}) {
    if (ids.length < 1 || ids.length > maxIdsPerRequest)
      return createFailure(`Target list must contain between 1 and ${maxIdsPerRequest} IDs`);
    const parseResponse = (body: string) => ffScouterStatsFromJson(readJson(body));
    return sendRequest("getStats", {
      apiKey: key,
      path: "/get-stats",
      query: { targets: ids.join(",") },
      timeoutSeconds,
      parseResponse,
    });
  },

  /** `start` and `end` are in epoch seconds. */
  getActivityPlayer: (key: string, playerId: number, start: number, end: number) =>
    sendRequest(
      "getActivityPlayer",
      createPlayerOrFactionActivityRequest(key, "player", { target: playerId, start, end, bucket: 900 }),
    ),
  getActivityFaction: (key: string, factionId: number, start: number, end: number) =>
    sendRequest(
      "getActivityFaction",
      createPlayerOrFactionActivityRequest(key, "faction", { faction_id: factionId, start, end, bucket: 3600 }),
    ),

  getPlayerFlights(key: string, playerId: number) {
    const parseResponse = (body: string) => FFScouterFlightsResponse.fromJson(readJsonObject(body));
    return sendRequest("getPlayerFlights", {
      apiKey: key,
      path: "/player-flights",
      query: { target: playerId },
      timeoutSeconds: 15,
      parseResponse,
    });
  },

  /** Searches for players to attack. The result's `data` is null if the response has no list. */
  getTargets(key: string, filters: FFScouterFilters) {
    const parseResponse = (body: string) => ffScouterTargetsFromJson(readJsonObject(body));
    return sendRequest("getTargets", {
      apiKey: key,
      path: "/get-targets",
      query: createTargetSearchParameters(filters),
      parseResponse,
    });
  },

  checkKey(key: string) {
    const parseResponse = (body: string) => FFScouterCheckKeyResponse.fromJson(readJsonObject(body));
    return sendRequest("checkKey", { apiKey: key, path: "/check-key", timeoutSeconds: 15, parseResponse });
  },

  /**
   * Registers an API key. Only allowed for a player who has agreed to the service's data policy, as the request states.
   */
  registerKey(key: string) {
    const parseResponse = (body: string) => FFScouterRegisterResponse.fromJson(readJsonObject(body));
    const requestBody = writeJson({ key, agree_to_data_policy: true, signup_source: "ZendraKuvo" });
    return sendRequest("registerKey", { apiKey: key, path: "/register", body: requestBody, parseResponse });
  },
};
