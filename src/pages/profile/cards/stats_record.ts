import { observable, runInAction } from "mobx";
import { the } from "../../../config/registry.ts";
import { isFailure } from "../../../platform/platform_error.ts";
import { samePlayer } from "../../../providers/same_player.ts";
import { askSite } from "../../../services/outside_site.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { formatZendraStatsErrorMessage, formatZendraStatsHttpError, isUserUnknown } from "../stats_chart_download.ts";

export interface StatsReport {
  done: boolean;
  message: string;
}

const prefix = "Error updating stats: ";
const running = observable.box(false);

/** The site has been asked and hasn't answered yet. */
export const isRecording = (): boolean => running.get();

/**
 * Asks the statistics site to record the player's stats as they are now. Null: it is being asked already, or somebody else
 * plays by the time it answers.
 */
export async function recordStats(): Promise<StatsReport | null> {
  if (running.get()) return null;
  runInAction(() => running.set(true));
  const isSame = samePlayer();
  try {
    const report = await attempt();
    return isSame() ? report : null;
  } finally {
    runInAction(() => running.set(false));
  }
}

async function attempt(): Promise<StatsReport> {
  try {
    return await ask();
  } catch (error) {
    // Not the error's own words: they may hold the address, and that the key.
    const message = isFailure(error, "timeout")
      ? "Zendra Stats did not respond, it might be unavailable at this time"
      : "Zendra Stats could not be reached or sent an unreadable answer";
    return { done: false, message: prefix + message };
  }
}

async function ask(): Promise<StatsReport> {
  const key = encodeURIComponent(the("UserController").alternativeZendraStatsKey);
  const path = `/api/v2/${key}/battlestats/record`;
  const { status, text } = await askSite("zendrastats", path, { totalMs: 10_000 });
  if (isUserUnknown(status, text)) {
    return { done: false, message: formatZendraStatsErrorMessage("User not found.", { prefix }) };
  }
  if (status !== 200) return { done: false, message: formatZendraStatsHttpError(status, { prefix }) };
  const answer = readJsonObject(text);
  const message = answer.text("message", null);
  if (answer.bool("status") && message !== null) {
    // However fresh the saved history is, it lacks what was just recorded.
    the("SettingsProvider").setZendraStatsChartDateTime(0);
    return { done: true, message };
  }
  return { done: false, message: formatZendraStatsErrorMessage(message, { prefix }) };
}
