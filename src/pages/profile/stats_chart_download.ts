import { the } from "../../config/registry.ts";
import { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { hasServiceAddress, requestService } from "../../services/outside_service.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import type { CardQueryFunction } from "./profile_page_state.ts";

const hourMs = 3_600_000;
const statsHistoryLifetimeMs = 26 * hourMs;

const userNotFoundAdvice =
  "User not found. Please make sure you are using the same API key in Zendra Stats and Zendra Kuvo, or configure your " +
  "Zendra Stats API key in Zendra Kuvo Settings > Alternative API Keys";

/** Formats an error message from Zendra Stats for the user. Adds advice if the service doesn't know the user. */
export function formatZendraStatsErrorMessage(message: string | null, { prefix = "" } = {}): string {
  const text = (message ?? "").replace(/^\s*error:\s*/i, "").trim() || "Unknown error";
  return prefix + (text.toLowerCase() === "user not found." ? userNotFoundAdvice : text);
}

const errorTextsByStatus: [statuses: number[], text: string][] = [
  [
    [401, 403],
    "Zendra Stats rejected the request. Please check that your API key is correct in Zendra Kuvo Settings > " +
      "Alternative API Keys.",
  ],
  [[404], "Zendra Stats could not find this resource. The service may be temporarily unavailable."],
  [[429], "Zendra Stats is receiving too many requests right now. Please try again in a moment."],
  [[500, 502, 503, 504], "Zendra Stats had a server problem. Please try again later."],
];

export function formatZendraStatsHttpError(status: number, { prefix = "" } = {}): string {
  const text = errorTextsByStatus.find(([statuses]) => statuses.includes(status))?.[1];
  return prefix + (text ?? `Request failed with HTTP ${status}.`);
}

/** Whether Zendra Stats has no account for the API key's player. Its other 404 responses mean a missing resource. */
export const isUnknownUserResponse = (status: number, text: string): boolean =>
  status === 404 && text.includes("User not found");

/** Delay before retrying after a temporary server error. Shorter than the delay after a rejected key. */
const serverErrorRetryDelayMs = 300_000;

/** An error response from Zendra Stats, with the time to wait before the next request. */
class ZendraStatsError extends Error {
  readonly retryDelayMs: number;

  constructor(message: string, retryDelayMs: number) {
    super(message);
    this.retryDelayMs = retryDelayMs;
  }
}

interface StatsHistoryResult {
  chart: StatsChartZendraStats | null;
  /** Whether `chart` is the saved history instead of a new response. */
  fromCache: boolean;
  /** Error text to show instead of the chart. */
  errorMessage: string | null;
  /**
   * Last request, if Zendra Stats answered it with an error. Delays the next request with the same API key by
   * `retryDelayMs`. Missing after a network error, which is retried immediately.
   */
  failedRequest?: { apiKey: string; failedAt: number; retryDelayMs: number };
}

/**
 * Returns the user's stats history: the saved one while it is fresh or Zendra Stats fails, else a new one. Returns
 * null if the chart is switched off or Zendra Stats isn't configured. `lastResult`: its error may still delay the next
 * request.
 */
export async function loadStatsHistory(
  lastResult: StatsHistoryResult | null = null,
): Promise<StatsHistoryResult | null> {
  const settings = the("SettingsProvider");
  if (!settings.zendraStatsChartEnabled || !hasServiceAddress("zendrastats")) return null;
  const apiKey = the("UserController").alternativeZendraStatsKey;
  const lastFailure = lastResult?.failedRequest;
  if (lastFailure?.apiKey === apiKey && clock.getMsSince(lastFailure.failedAt) < lastFailure.retryDelayMs)
    return lastResult;
  const savedChart = parseStatsChart(await prefs.getZendraStatsChartSave());
  if (savedChart && clock.getMsSince(settings.zendraStatsChartDateTime) < statsHistoryLifetimeMs)
    return { chart: savedChart, fromCache: true, errorMessage: null };
  const isSamePlayer = createSamePlayerCheck();
  try {
    const text = await requestStatsHistory(apiKey);
    if (!isSamePlayer()) return lastResult;
    const chart = parseStatsChart(text);
    if (!chart) throw new ZendraStatsError("unreadable reply", serverErrorRetryDelayMs);
    if (!chart.status || chart.data.length === 0)
      throw new ZendraStatsError(formatZendraStatsErrorMessage(chart.message), hourMs);
    await prefs.setZendraStatsChartSave(text);
    settings.setZendraStatsChartDateTime(clock.now());
    return { chart, fromCache: false, errorMessage: null };
  } catch (error) {
    const failedRequest =
      error instanceof ZendraStatsError
        ? { apiKey, failedAt: clock.now(), retryDelayMs: error.retryDelayMs }
        : undefined;
    if (savedChart) return { chart: savedChart, fromCache: true, errorMessage: null, failedRequest };
    return {
      chart: null,
      fromCache: false,
      errorMessage: `Zendra Stats chart error: ${formatStatsHistoryError(error)}`,
      failedRequest,
    };
  }
}

/** Loads the stats history as a query of the dashboard's cards, i.e. once a minute. See `loadStatsHistory`. */
export const fetchStatsHistoryForCards: CardQueryFunction<StatsHistoryResult> = (_, lastResult) =>
  loadStatsHistory(lastResult);

/** Returns the response's text. Throws a `ZendraStatsError` for an error response. */
async function requestStatsHistory(apiKey: string): Promise<string> {
  const path = `/api/v1/${encodeURIComponent(apiKey)}/battlestats/graph`;
  const { status, text } = await requestService("zendrastats", path, { timeoutMs: 5000 });
  if (isUnknownUserResponse(status, text))
    throw new ZendraStatsError(formatZendraStatsErrorMessage("User not found."), hourMs);
  if (status !== 200)
    throw new ZendraStatsError(
      formatZendraStatsHttpError(status),
      [401, 403].includes(status) ? hourMs : serverErrorRetryDelayMs,
    );
  return text;
}

function parseStatsChart(text: string): StatsChartZendraStats | null {
  try {
    return text === "" ? null : StatsChartZendraStats.fromJson(readJsonObject(text));
  } catch {
    return null;
  }
}

/**
 * Returns a fixed text for errors other than `ZendraStatsError`, because their messages may contain the URL with the
 * API key.
 */
function formatStatsHistoryError(error: unknown): string {
  if (error instanceof ZendraStatsError) return error.message;
  return error instanceof PlatformError && error.kind === "timeout" ? "connection timed out" : "connection failed";
}
