import { observable, runInAction } from "mobx";
import { the } from "../../../config/registry.ts";
import { hasErrorKind } from "../../../platform/platform_error.ts";
import { createSamePlayerCheck } from "../../../providers/same_player_check.ts";
import { requestService } from "../../../services/outside_service.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import {
  formatZendraStatsErrorMessage,
  formatZendraStatsHttpError,
  isUnknownUserResponse,
} from "../stats_chart_download.ts";

export interface RecordingResult {
  isRecorded: boolean;
  message: string;
}

const recordingErrorPrefix = "Error updating stats: ";
const observableIsRequestPending = observable.box(false);

/** Whether a request to record the stats is in progress. */
export const isStatsRecordingRequestPending = (): boolean => observableIsRequestPending.get();

/**
 * Asks Zendra Stats to record the user's current battle stats. Returns null if a request is already in progress, or
 * if a different player has signed in before the response.
 */
export async function recordStatsAndGetResult(): Promise<RecordingResult | null> {
  if (observableIsRequestPending.get()) return null;
  runInAction(() => observableIsRequestPending.set(true));
  const isSamePlayer = createSamePlayerCheck();
  try {
    const recordingResult = await askToRecordStatsSafely();
    return isSamePlayer() ? recordingResult : null;
  } finally {
    runInAction(() => observableIsRequestPending.set(false));
  }
}

async function askToRecordStatsSafely(): Promise<RecordingResult> {
  try {
    return await askZendraStatsToRecordStats();
  } catch (error) {
    // Replaces the error's own text, which may contain the URL with the API key.
    const message = hasErrorKind(error, "timeout")
      ? "Zendra Stats did not respond, it might be unavailable at this time"
      : "Zendra Stats could not be reached or sent an unreadable answer";
    return { isRecorded: false, message: recordingErrorPrefix + message };
  }
}

async function askZendraStatsToRecordStats(): Promise<RecordingResult> {
  const key = encodeURIComponent(the("UserController").alternativeZendraStatsKey);
  const path = `/api/v2/${key}/battlestats/record`;
  const { status, text } = await requestService("zendrastats", path, { timeoutMs: 10_000 });
  if (isUnknownUserResponse(status, text)) {
    return {
      isRecorded: false,
      message: formatZendraStatsErrorMessage("User not found.", { prefix: recordingErrorPrefix }),
    };
  }
  if (status !== 200)
    return { isRecorded: false, message: formatZendraStatsHttpError(status, { prefix: recordingErrorPrefix }) };
  const recordResponse = readJsonObject(text);
  const message = recordResponse.text("message", null);
  if (recordResponse.bool("status") && message !== null) {
    // Expires the saved history, which lacks the stats recorded just now.
    the("SettingsProvider").setZendraStatsChartDateTime(0);
    return { isRecorded: true, message };
  }
  return { isRecorded: false, message: formatZendraStatsErrorMessage(message, { prefix: recordingErrorPrefix }) };
}
