import { makeAutoObservable } from "mobx";
import { find, the } from "../../../config/registry.ts";
import type { CloudUser } from "../../../platform/cloud.ts";
import { platform } from "../../../platform/platform.ts";
import { isFailure } from "../../../platform/platform_error.ts";
import { analytics } from "../../../services/analytics.ts";
import { DialogQueue } from "../../../services/dialog_queue.ts";
import { prefs } from "../../../services/prefs.ts";
import { errorText, log } from "../../../utils/log.ts";
import { pause } from "../../../utils/pause.ts";
import { runFlags } from "../../../utils/run_flags.ts";
import { showToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { tryRecoverAlerts } from "./alerts_recovery.ts";
import { RecoveryTrace } from "./recovery_trace.ts";

const longestWait = 15;
/** So many seconds before its end a new user is made. */
const finalWindow = 7;
/** In seconds: the earlier user may be there a little later than the app. */
const retryWaits = [2, 3, 3];

const notRecovered = `There was an issues recovering your user preferences from the server.

This might happen if your device lost or tried to restore data from a backup.

Zendra Kuvo managed to recover your user, but Alerts (automatic notifications) could not be restored.

Please reconfigure them in the Alerts section.`;

const notSignedIn =
  "The cloud doesn't answer, so your alerts aren't in sync. Zendra Kuvo tries again when you come back to it.";

/**
 * The former user's document can't be deleted any more. The cloud would go on sending by it, too, and everything would
 * come twice: what it sends to the old address comes to nobody.
 */
async function renewAddress() {
  await platform().push.deleteToken();
  await Promise.all([find("DrawerPageState")?.tellCloud(), find("SendbirdController")?.register()]);
}

/**
 * Sees to it that whoever has a key has a cloud user, by whom the alert server knows them. One who has lost theirs waits
 * in front of the app while it is looked for; then a new one gets the alerts of the former one.
 */
export class AuthRecoveryWidgetState {
  /** What lies over the app. */
  view: "waiting" | "timedOut" | null = null;
  /** Seconds until the player is in the app at the latest. */
  remaining = longestWait;
  isCreating = false;
  /** The cloud went away before the new user had their alerts: what the player changes waits until these are back. */
  lacksAlerts = false;
  private _running: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_running">(this, { _running: false }, { autoBind: true });
  }

  /** At the start of the app. Completes once all is done; the player may be in the app before. */
  startAuthRecovery(): Promise<void> {
    return this._run(async (trace) => {
      const missing = await this._whatIsMissing(trace);
      if (!missing) return;
      // Whoever has only just entered their key has nothing to wait for.
      if (await prefs.getNewToCloud()) await this._createAnonymousUserAndRecover(trace);
      else await this._recoverInSight(missing, trace);
    });
  }

  /** Without a network at the start there may be no cloud user yet. The player isn't kept from what they came for. */
  async resumed() {
    if (this.view === "timedOut") return;
    await (this._running ??
      this._run(async (trace) => {
        if (await this._whatIsMissing(trace)) await this._createAnonymousUserAndRecover(trace);
      }));
  }

  /**
   * For whoever needs the cloud: completes once it knows the player and has their alerts, or can't be reached. Right after
   * the key was entered, that takes a while.
   */
  async userReady() {
    // Until then the cloud's user is still the last player's.
    await the("UserController").left;
    const [user, isRecovering] = await Promise.all([the("AuthService").getUID(), prefs.getAlertsToRecover()]);
    if (!user || isRecovering) await this.resumed();
  }

  /** The player has just entered their key. Whoever has no alerts yet needs none back. */
  signIn(): Promise<void> {
    return this._run(async (trace) => {
      const user = await this._currentUser(trace);
      const isRecovering = await prefs.getAlertsToRecover();
      // It stays known if the cloud takes them only later, or the page ends before.
      await prefs.setNewToCloud(!user && !isRecovering);
      if (!user || isRecovering) await this._createAnonymousUserAndRecover(trace);
    });
  }

  /** The player has read that there is no user. */
  acknowledge() {
    this._letIn();
  }

  /** One after the other: a page that shows alerts may ask for the user before the app's start does. */
  private _run(work: (trace: RecoveryTrace) => Promise<void>): Promise<void> {
    const before = this._running;
    const run = async () => {
      await before;
      try {
        await work(new RecoveryTrace());
      } catch (error) {
        log(`Auth recovery: ${errorText(error)}`);
      } finally {
        if (this.view !== "timedOut") this._letIn();
        if (this._running === running) this._running = undefined;
      }
    };
    const running = run();
    this._running = running;
    return running;
  }

  private _show(view: this["view"]) {
    this.view = view;
  }
  private _letIn() {
    this._show(null);
    DialogQueue.completeAuthGate();
  }

  /** "alerts": a new user was made, but the page ended before it had the alerts of the former one. */
  private async _whatIsMissing(trace: RecoveryTrace): Promise<"user" | "alerts" | null> {
    const player = the("UserController");
    trace.logStep("START", { appUpdated: runFlags.appUpdatedThisRun, platform: "Android" });
    // What still goes on for a former player would take the new identity with it.
    await player.left;
    trace.apiKeyState = player.isApiKeyValid ? "valid" : "empty";
    trace.logStep("API_KEY_STATE", { state: trace.apiKeyState });
    if (!(await prefs.getAuthRecoveryEnabledRC())) {
      trace.logStep("DISABLED_RC");
      return null;
    }
    if (!player.isApiKeyValid) {
      trace.logStep("NO_API_KEY");
      return null;
    }
    try {
      await platform().cloud.init();
      trace.logStep("FIREBASE_INIT_OK");
    } catch (error) {
      trace.logStep("FIREBASE_INIT_ERROR", { error: errorText(error) });
      if (isFailure(error, "notConfigured")) return null;
    }
    const user = await this._currentUser(trace);
    trace.initialUserState = user ? "present" : "null";
    trace.logStep("INITIAL_USER_CHECK", { state: trace.initialUserState, uid: user?.uid ?? "none" });
    if (!user) return "user";
    if (await prefs.getAlertsToRecover()) return "alerts";
    if (await prefs.getNewToCloud()) await prefs.setNewToCloud(false);
    trace.logStep("USER_FOUND_IMMEDIATE", { uid: user.uid });
    this._take(user);
    this._tellRestored("immediate", trace);
    return null;
  }

  private async _currentUser(trace: RecoveryTrace): Promise<CloudUser | null> {
    try {
      return await platform().cloud.currentUser();
    } catch (error) {
      trace.logStep("CURRENT_USER_ERROR", { error: errorText(error) });
      return null;
    }
  }

  private _take({ uid }: CloudUser) {
    the("FirestoreHelper").setUID(uid);
  }

  private _tellRestored(method: string, trace: RecoveryTrace, more: Record<string, number> = {}) {
    const facts = { success: "true", platform: "Android", app_updated: String(runFlags.appUpdatedThisRun) };
    analytics.event("auth_restoration_success", { method, time_ms: trace.elapsedMs, ...more, ...facts });
  }

  private async _recoverInSight(missing: "user" | "alerts", trace: RecoveryTrace) {
    const over = new AbortController();
    const finalRecovery = new AbortController();
    this._show("waiting");
    unawaited(this._countDown(finalRecovery, over.signal), "countdown");
    try {
      const isFound = missing === "user" && (await this._retryUserRecovery(finalRecovery.signal, trace));
      if (isFound || (await this._createAnonymousUserAndRecover(trace))) return;
      // Whoever is in the app by now isn't taken out of it again.
      if (this.view === "waiting") this._show("timedOut");
      else showToast({ text: notSignedIn, color: toastColors.orange, seconds: 10 });
    } finally {
      over.abort();
    }
  }

  /** At its end the player is let in, whatever is still under way: its outcome is told later. */
  private async _countDown(finalRecovery: AbortController, over: AbortSignal) {
    for (let seconds = longestWait; seconds > 0; seconds--) {
      this._setRemaining(seconds);
      if (seconds === finalWindow) finalRecovery.abort();
      await pause(1, over);
      if (over.aborted) return;
    }
    this._letIn();
  }
  private _setRemaining(seconds: number) {
    this.remaining = seconds;
  }

  /** Whether the user whom the player had before has come up. */
  private async _retryUserRecovery(finalRecovery: AbortSignal, trace: RecoveryTrace): Promise<boolean> {
    trace.logStep("RETRY_LOOP_START");
    const told = new AbortController();
    const stop = platform().on("cloud.user", () => {
      trace.authStateChangesCount++;
      told.abort();
    });
    const soonest = AbortSignal.any([finalRecovery, told.signal]);
    try {
      for (const [n, delay] of retryWaits.entries()) {
        const attempt = n + 1;
        trace.logStep("RETRY_WAIT_START", { attempt, delay });
        await pause(delay, soonest);
        const user = await this._currentUser(trace);
        trace.logStep("RETRY_USER_CHECK", { attempt, userState: user ? "present" : "null", uid: user?.uid ?? "none" });
        if (!user) continue;
        trace.logStep("RETRY_USER_RECOVERED", { attempt, uid: user.uid });
        this._tellRestored("retry_exponential_backoff", trace, { attempt });
        this._finalizeOriginalUser(user, trace);
        return true;
      }
      trace.logStep("RETRY_EXHAUSTED_CREATING_ANON", { totalAttempts: retryWaits.length });
      return false;
    } finally {
      stop();
    }
  }

  private _finalizeOriginalUser(user: CloudUser, trace: RecoveryTrace) {
    trace.logStep("FINALIZE_ORIGINAL_USER", { uid: user.uid });
    trace.isOriginalUser = true;
    this._take(user);
    the("SettingsProvider").updateLastUsed(0);
    trace.stop();
    trace.logStep("ORIGINAL_USER_FINALIZED", { totalTimeMs: trace.elapsedMs });
    trace.flushLogToCrashlytics("original_user_recovered", "original");
  }

  private _setCreating(isCreating: boolean) {
    this.isCreating = isCreating;
  }
  private _setLacking(lacksAlerts: boolean) {
    this.lacksAlerts = lacksAlerts;
  }

  /** False: there is no user, or the cloud went away before they had their alerts. */
  private async _createAnonymousUserAndRecover(trace: RecoveryTrace): Promise<boolean> {
    trace.logStep("ANON_CREATION_START");
    this._setCreating(true);
    const { apiKey } = the("UserController");
    const isAppUpdate = runFlags.appUpdatedThisRun;
    const retries = isAppUpdate ? 5 : 3;
    const results = { restoredUser: false, clonedAlerts: false, snapshotRestored: false, sourceUid: null, retries };
    try {
      // The page may be gone before the new user has the alerts, and the next start would take it for the former one.
      await prefs.setAlertsToRecover(true);
      const user = await the("AuthService").signInAnon({ isAppUpdate, maxRetries: retries });
      trace.logStep("ANON_SIGN_IN_RESULT", { success: user !== null, uid: user?.uid ?? "none", retries });
      if (!user) {
        trace.logStep("ANON_CREATION_FAILED");
        trace.logResults({ ...results, timedOut: true, error: "auth_recovery_final_timeout" });
        return false;
      }
      const isOver = () => the("UserController").apiKey !== apiKey;
      if (isOver()) return true;
      trace.logStep("ANON_FINALIZING_NEW_USER", { uid: user.uid });
      this._take(user);
      // The cloud doesn't know who plays behind it, and the page may be loaded anew before it hears of that.
      the("SettingsProvider").updateLastUsed(0);
      const { isAway, ...alerts } = await tryRecoverAlerts(user.uid, trace);
      if (isOver()) return true;
      this._setLacking(isAway);
      if (isAway) {
        trace.logResults({ ...results, restoredUser: true, timedOut: this.view === null, error: "cloud_away" });
        return false;
      }
      const tells = !(await prefs.getNewToCloud());
      // Last: should the page end in between, the next start doesn't take a new player for one who has lost their alerts.
      await prefs.setAlertsToRecover(false);
      await prefs.setNewToCloud(false);
      const isRestored = alerts.clonedAlerts || alerts.snapshotRestored;
      if (!isRestored && tells && runFlags.justImportedFromLocalBackup) {
        unawaited(the("Navigation").ask("PrefsLocalAfterImportDialog", {}), "after import");
      } else if (!isRestored && tells) {
        showToast({ text: notRecovered, color: toastColors.orange, seconds: 10, closesOnTap: false });
      }
      if (isRestored || tells) unawaited(renewAddress(), "push address");
      const error = isRestored ? undefined : "alerts_not_recovered";
      trace.logResults({ ...results, ...alerts, restoredUser: true, timedOut: this.view === null, error });
      return true;
    } finally {
      this._setCreating(false);
    }
  }
}
