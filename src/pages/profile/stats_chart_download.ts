import { the } from "../../config/registry.ts";
import { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { askSite, isConfigured } from "../../services/outside_site.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import type { Question } from "./profile_page_state.ts";

const hourMs = 3_600_000;
const freshMs = 26 * hourMs;

const userNotFound =
  "User not found. Please make sure you are using the same API key in Zendra Stats and Zendra Kuvo, or configure your " +
  "Zendra Stats API key in Zendra Kuvo Settings > Alternative API Keys";

/** The site's own words, made fit for players. */
export function formatZendraStatsErrorMessage(message: string | null, { prefix = "" } = {}): string {
  const text = (message ?? "").replace(/^\s*error:\s*/i, "").trim() || "Unknown error";
  return prefix + (text.toLowerCase() === "user not found." ? userNotFound : text);
}

const statusTexts: [statuses: number[], text: string][] = [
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
  const text = statusTexts.find(([statuses]) => statuses.includes(status))?.[1];
  return prefix + (text ?? `Request failed with HTTP ${status}.`);
}

/** So the site answers a key whose player has no account there. Any other 404 is a fault of its own. */
export const isUserUnknown = (status: number, text: string): boolean =>
  status === 404 && text.includes("User not found");

/** A site that is only out of order for now is asked again sooner than one that has nothing for this key. */
const outOfOrderMs = 300_000;

/** The site has answered, but not with a history. */
class SiteError extends Error {
  readonly waitMs: number;

  constructor(message: string, waitMs: number) {
    super(message);
    this.waitMs = waitMs;
  }
}

interface ChartOutcome {
  chart: StatsChartZendraStats | null;
  /** The saved one, not a new one. */
  fromCache: boolean;
  /** The line to show in place of the chart. */
  error: string | null;
  /** What the site said to this key: for so long it would only do so again. */
  refused?: { key: string; at: number; waitMs: number };
}

/**
 * The player's stats history: the saved one while it is fresh or the site fails, else a new one. Null: switched off, or
 * there is no such site. `last`: what it gave before, so that a refusal counts for an hour.
 */
export async function downloadStatsChart(last: ChartOutcome | null = null): Promise<ChartOutcome | null> {
  const settings = the("SettingsProvider");
  if (!settings.zendraStatsChartEnabled || !isConfigured("zendrastats")) return null;
  const key = the("UserController").alternativeZendraStatsKey;
  if (last?.refused?.key === key && clock.since(last.refused.at) < last.refused.waitMs) return last;
  const saved = readChart(await prefs.getZendraStatsChartSave());
  if (saved && clock.since(settings.zendraStatsChartDateTime) < freshMs)
    return { chart: saved, fromCache: true, error: null };
  const isSame = samePlayer();
  try {
    const text = await ask(key);
    if (!isSame()) return last;
    const chart = readChart(text);
    if (!chart) throw new SiteError("unreadable reply", outOfOrderMs);
    if (!chart.status || chart.data.length === 0)
      throw new SiteError(formatZendraStatsErrorMessage(chart.message), hourMs);
    await prefs.setZendraStatsChartSave(text);
    settings.setZendraStatsChartDateTime(clock.now());
    return { chart, fromCache: false, error: null };
  } catch (error) {
    const refused = error instanceof SiteError ? { key, at: clock.now(), waitMs: error.waitMs } : undefined;
    if (saved) return { chart: saved, fromCache: true, error: null, refused };
    return { chart: null, fromCache: false, error: `Zendra Stats chart error: ${reasonOf(error)}`, refused };
  }
}

/** The same as the dashboard's card asks for it. */
export const statsHistory: Question<ChartOutcome> = (_, last) => downloadStatsChart(last);

async function ask(key: string): Promise<string> {
  const path = `/api/v1/${encodeURIComponent(key)}/battlestats/graph`;
  const { status, text } = await askSite("zendrastats", path, { totalMs: 5000 });
  if (isUserUnknown(status, text)) throw new SiteError(formatZendraStatsErrorMessage("User not found."), hourMs);
  if (status !== 200)
    throw new SiteError(formatZendraStatsHttpError(status), [401, 403].includes(status) ? hourMs : outOfOrderMs);
  return text;
}

function readChart(text: string): StatsChartZendraStats | null {
  try {
    return text === "" ? null : StatsChartZendraStats.fromJson(readJsonObject(text));
  } catch {
    return null;
  }
}

/** Only our own words: those of others may hold the address and with it the key. */
function reasonOf(error: unknown): string {
  if (error instanceof SiteError) return error.message;
  return error instanceof PlatformError && error.kind === "timeout" ? "connection timed out" : "connection failed";
}
