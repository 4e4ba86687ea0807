import { reportErrorWithLog } from "../../../platform/crash_reports.ts";
import { analytics } from "../../../services/analytics.ts";
import { currentRunInfo } from "../../../utils/current_run_info.ts";
import { log } from "../../../utils/log.ts";
import { unawaited } from "../../../utils/unawaited.ts";

/** The outcome of a recovery. */
export interface RecoveryResults {
  /** Whether the player has a cloud user now. */
  restoredUser: boolean;
  /** Whether the alerts were copied from an earlier cloud user. */
  clonedAlerts: boolean;
  /** Whether the alerts were restored from this device's copy. */
  snapshotRestored: boolean;
  /** Id of the earlier cloud user whose alerts were copied; null: none were copied. */
  sourceUid: string | null;
  /** Maximum number of attempts to create a cloud user. */
  retries: number;
  /** Whether the player wasn't waiting for the recovery at its end, or no cloud user could be created. */
  timedOut: boolean;
  /** Code of the failure, such as "cloud_away". */
  error?: string;
}

const maxReportedLines = 50;

/** Logs every step of one recovery and its outcome. Lost alerts couldn't be explained without this log. */
export class RecoveryTrace {
  /** Whether the cloud user is the one whom the player had before. */
  isOriginalUser = false;
  initialUserState = "unknown";
  apiKeyState = "unknown";
  authStateChangesCount = 0;
  private readonly _logLines: string[] = [];
  private readonly _startedAt = performance.now();
  private _finalElapsedMs: number | undefined;
  private _lastCrashReportPromise: Promise<void> = Promise.resolve();

  get elapsedMs() {
    return this._finalElapsedMs ?? Math.round(performance.now() - this._startedAt);
  }
  stopTimer() {
    this._finalElapsedMs = this.elapsedMs;
  }

  logStep(step: string, details: Record<string, unknown> = {}) {
    const detailTexts = Object.entries(details).map(([name, value]) => `${name}=${value}`);
    const line = `[${this.elapsedMs} ms] ${[step, ...(detailTexts.length > 0 ? [detailTexts.join(", ")] : [])].join(" | ")}`;
    this._logLines.push(line);
    log(line, "AUTH_RECOVERY_TRACE");
  }

  /** Logs the outcome, and sends it to analytics and as crash reports. */
  logResults({ error, ...results }: RecoveryResults) {
    const { restoredUser, clonedAlerts, snapshotRestored, retries, timedOut } = results;
    this.stopTimer();
    const { isOriginalUser, initialUserState, apiKeyState, elapsedMs: totalTimeMs } = this;
    const success = restoredUser && (clonedAlerts || snapshotRestored);
    const recoverySource = clonedAlerts ? "Firestore" : snapshotRestored ? "Local" : "None";
    const sourceUid = results.sourceUid ?? "none";
    this.logStep("FINAL_RESULT", { success, recoverySource, isOriginalUser, totalTimeMs });
    const failure = error && `Exception: ${error}`;
    this.flushLogToCrashlytics(success ? "success" : (failure ?? "failed"), recoverySource);
    log(
      `AuthRecovery outcome | success=${success} source=${recoverySource} clonedAlerts=${clonedAlerts} snapshot=${snapshotRestored} sourceUid=${sourceUid} retries=${retries} timedOut=${timedOut} isOriginalUser=${isOriginalUser} totalMs=${totalTimeMs}`,
      "AUTH RECOVERY",
    );
    analytics.logEvent(success ? "auth_recovery_success" : "auth_recovery_failed", {
      recoverySource,
      restoredUser: String(restoredUser),
      clonedAlerts: String(clonedAlerts),
      snapshotRestored: String(snapshotRestored),
      retries,
      timedOut: String(timedOut),
      sourceUid,
      isOriginalUser: String(isOriginalUser),
      totalTimeMs,
      platform: "Android",
      appUpdated: String(currentRunInfo.appUpdatedThisRun),
      initialUserState,
      apiKeyState,
    });
    const outcomeFields = {
      recoverySource,
      restoredUser,
      clonedAlerts,
      snapshotRestored,
      retries,
      timedOut,
      sourceUid,
    };
    this._sendCrashReport(
      success ? "auth_recovery_fallback_success" : (failure ?? "auth_recovery_failed"),
      `Auth recovery ${success ? "success" : "failed"} via ${recoverySource}`,
      formatDetailsAsLines({ ...outcomeFields, isOriginalUser, totalTimeMs, initialUserState, apiKeyState }),
    );
  }

  /** Sends the last steps as a crash report, even after a success. */
  flushLogToCrashlytics(outcome: string, recoverySource = "unknown") {
    const { isOriginalUser, initialUserState, apiKeyState, authStateChangesCount, elapsedMs: totalTimeMs } = this;
    const { appUpdatedThisRun: appUpdated } = currentRunInfo;
    const traceDetails = {
      outcome,
      recoverySource,
      platform: "Android",
      appUpdated,
      totalSteps: this._logLines.length,
    };
    this._sendCrashReport(`auth_recovery_trace_${outcome}`, "Auth recovery trace", [
      `AUTH_RECOVERY_TRACE: outcome=${outcome}`,
      ...this._logLines.slice(-maxReportedLines),
      ...formatDetailsAsLines({
        ...traceDetails,
        totalTimeMs,
        initialUserState,
        apiKeyState,
        isOriginalUser,
        authStateChangesCount,
      }),
    ]);
  }

  /**
   * Sends crash reports one after the other. Each one includes the log lines before it, which parallel reports would
   * mix up.
   */
  private _sendCrashReport(error: string, reason: string, lines: string[]) {
    const stack = new Error(error).stack ?? "";
    this._lastCrashReportPromise = this._lastCrashReportPromise.then(() =>
      reportErrorWithLog(error, stack, lines, reason),
    );
    unawaited(this._lastCrashReportPromise, "crash report");
  }
}

const formatDetailsAsLines = (details: Record<string, unknown>) =>
  Object.entries(details).map(([name, value]) => `${name}: ${value}`);
