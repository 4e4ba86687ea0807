import { makeAutoObservable } from "mobx";
import { find, the } from "../../../config/registry.ts";
import type { CloudUser } from "../../../platform/cloud.ts";
import { platform } from "../../../platform/platform.ts";
import { analytics } from "../../../services/analytics.ts";
import { DialogQueue } from "../../../services/dialog_queue.ts";
import { prefs } from "../../../services/prefs.ts";
import { currentRunInfo } from "../../../utils/current_run_info.ts";
import { errorText, log } from "../../../utils/log.ts";
import { pauseForSeconds } from "../../../utils/pause.ts";
import { Retries } from "../../../utils/retries.ts";
import { showToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { showDialog } from "../../navigation.ts";
import { tryRecoverAlerts } from "./alerts_recovery.ts";
import { RecoveryTrace } from "./recovery_trace.ts";

const maxRecoveryWaitSeconds = 15;
/** Last part of the wait, reserved for creating a new cloud user. The search for the earlier user ends before that. */
const userCreationReserveSeconds = 7;
/** Seconds between attempts to find the earlier cloud user, who may be available slightly later than the app. */
const userSearchDelaysSeconds = [2, 3, 3];

const alertsNotRestoredMessage = `There was an issues recovering your user preferences from the server.

This might happen if your device lost or tried to restore data from a backup.

Zendra Kuvo managed to recover your user, but Alerts (automatic notifications) could not be restored.

Please reconfigure them in the Alerts section.`;

const cloudUnreachableMessage =
  "The cloud doesn't answer, so your alerts aren't in sync. Zendra Kuvo tries again when you come back to it.";

/**
 * Replaces this device's push token and sends the new one to the alert server and the chat. The earlier user's document
 * still contains the old token and can't be deleted any more, so every notification would otherwise arrive twice.
 */
async function replaceAndUploadPushToken() {
  await platform().push.deleteTokensOfAllBrowsers();
  await Promise.all([the("ProfileUpload").runIfDue(), find("SendbirdController")?.register()]);
}

/**
 * Makes sure that a player with an API key has a cloud user, by whom the alert server knows them. A player who has lost
 * their cloud user waits in front of the app while that user is searched for. If nobody is found, a new user is created
 * and gets the earlier one's alerts. Only this class creates cloud users. Creating one takes a moment: code that needs the cloud user first
 * awaits `ensureCloudUserIfReachable`, and data that only cloud users may read is read by `runReadAsCloudUser`.
 */
export class AuthRecoveryWidgetState {
  /**
   * The recovery screen that covers the app. "timedOut" says that the recovery failed. Null: nothing covers the app.
   */
  recoveryScreen: "waiting" | "timedOut" | null = null;
  /** Seconds until the player is let into the app at the latest. */
  secondsUntilScreenCloses = maxRecoveryWaitSeconds;
  /** Whether a new cloud user is being created or is still getting the earlier user's alerts. */
  isSettingUpNewUser = false;
  /**
   * Whether the cloud became unreachable before the new user had their alerts. The player's changes wait until the
   * alerts are recovered.
   */
  hasUnfinishedAlertRecovery = false;
  #runningRecovery: Promise<void> | undefined;
  readonly #alertRecoveryRetries = new Retries(() => this.onAppResumed());

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /**
   * Runs when the app starts. Resolves once the recovery is done, which may be after the player has been let into the
   * app.
   */
  startAuthRecovery(): Promise<void> {
    return this._queueRecovery(async (trace) => {
      const missingData = await this._findMissingUserOrAlerts(trace);
      if (!missingData) return;
      // Shows no waiting screen to a player who has only just entered their API key, as there are no lost alerts to
      // wait for.
      if (await prefs.getNewToCloud()) await this._createAnonymousUserAndRecover(trace);
      else await this._recoverWhilePlayerWaits(missingData, trace);
    });
  }

  /**
   * Runs when the player returns to the app, as there may be no cloud user yet if the network was missing at start-up.
   * Doesn't cover the app.
   */
  async onAppResumed() {
    if (this.recoveryScreen === "timedOut") return;
    await (this.#runningRecovery ??
      this._queueRecovery(async (trace) => {
        if (await this._findMissingUserOrAlerts(trace)) await this._createAnonymousUserAndRecover(trace);
      }));
  }

  /**
   * Creates the cloud user if there is none. Resolves once the cloud user exists and has the player's alerts, or the
   * cloud can't be reached.
   */
  async ensureCloudUserIfReachable() {
    // Waits until the previous player is signed out, to whom the cloud user still belongs.
    await the("UserController").whenPreviousPlayerSignedOut;
    const [user, isRecovering] = await Promise.all([the("AuthService").getUID(), prefs.getAlertsToRecover()]);
    if (!user || isRecovering) await this.onAppResumed();
  }

  /**
   * Creates a cloud user after the player has entered their API key, unless there is one. A new player isn't told that
   * their alerts are lost, as there were none.
   */
  signInAfterKeyEntry(): Promise<void> {
    return this._queueRecovery(async (trace) => {
      const user = await this._getCurrentUser(trace);
      const isRecovering = await prefs.getAlertsToRecover();
      // Remembers that the player is new, in case the cloud can't be reached now or the page closes.
      await prefs.setNewToCloud(!user && !isRecovering);
      if (!user || isRecovering) await this._createAnonymousUserAndRecover(trace);
    });
  }

  /** Lets the player into the app after they have read that there is no cloud user. */
  closeRecoveryScreen() {
    this._letPlayerIntoApp();
  }

  /**
   * Runs a recovery after all earlier ones have ended: a page that shows alerts may start one before the app's start
   * does. Then lets the player into the app, unless the recovery screen says that the recovery failed.
   */
  private _queueRecovery(recover: (trace: RecoveryTrace) => Promise<void>): Promise<void> {
    const previousRecovery = this.#runningRecovery;
    const runAfterPreviousRecovery = async () => {
      await previousRecovery;
      try {
        if (platform().config.hasCloud) await recover(new RecoveryTrace());
      } catch (error) {
        log(`Auth recovery: ${errorText(error)}`);
      } finally {
        if (this.recoveryScreen !== "timedOut") this._letPlayerIntoApp();
        if (this.#runningRecovery === currentRecovery) this.#runningRecovery = undefined;
      }
    };
    const currentRecovery = runAfterPreviousRecovery();
    this.#runningRecovery = currentRecovery;
    return currentRecovery;
  }

  private _setRecoveryScreen(view: this["recoveryScreen"]) {
    this.recoveryScreen = view;
  }
  private _letPlayerIntoApp() {
    this._setRecoveryScreen(null);
    DialogQueue.completeAuthGate();
  }

  /**
   * Returns "user" without a cloud user, and "alerts" if a new user was created but the page closed before the alerts
   * were recovered. Null: nothing is missing.
   */
  private async _findMissingUserOrAlerts(trace: RecoveryTrace): Promise<"user" | "alerts" | null> {
    const player = the("UserController");
    trace.logStep("START", { appUpdated: currentRunInfo.appUpdatedThisRun, platform: "Android" });
    // Waits for the sign-out of a previous player, which would delete the new cloud user as well.
    await player.whenPreviousPlayerSignedOut;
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
    }
    const user = await this._getCurrentUser(trace);
    trace.initialUserState = user ? "present" : "null";
    trace.logStep("INITIAL_USER_CHECK", { state: trace.initialUserState, uid: user?.uid ?? "none" });
    if (!user) return "user";
    if (await prefs.getAlertsToRecover()) return "alerts";
    if (await prefs.getNewToCloud()) await prefs.setNewToCloud(false);
    trace.logStep("USER_FOUND_IMMEDIATE", { uid: user.uid });
    this._setCloudUser(user);
    this._logRestoredUserToAnalytics("immediate", trace);
    return null;
  }

  private async _getCurrentUser(trace: RecoveryTrace): Promise<CloudUser | null> {
    try {
      return await platform().cloud.getCurrentUser();
    } catch (error) {
      trace.logStep("CURRENT_USER_ERROR", { error: errorText(error) });
      return null;
    }
  }

  private _setCloudUser({ uid }: CloudUser) {
    the("FirestoreHelper").setUID(uid);
  }

  private _logRestoredUserToAnalytics(method: string, trace: RecoveryTrace, extraFields: Record<string, number> = {}) {
    const commonFields = {
      success: "true",
      platform: "Android",
      app_updated: String(currentRunInfo.appUpdatedThisRun),
    };
    analytics.logEvent("auth_restoration_success", {
      method,
      time_ms: trace.elapsedMs,
      ...extraFields,
      ...commonFields,
    });
  }

  private async _recoverWhilePlayerWaits(missingData: "user" | "alerts", trace: RecoveryTrace) {
    const recoveryDone = new AbortController();
    const searchDeadline = new AbortController();
    this._setRecoveryScreen("waiting");
    unawaited(this._countDownThenLetPlayerIn(searchDeadline, recoveryDone.signal), "countdown");
    try {
      const isFound = missingData === "user" && (await this._retryUserRecovery(searchDeadline.signal, trace));
      if (isFound || (await this._createAnonymousUserAndRecover(trace))) return;
      // Tells the player that the recovery failed: on the recovery screen, or by a toast if they are already in the
      // app.
      if (this.recoveryScreen === "waiting") this._setRecoveryScreen("timedOut");
      else showToast({ text: cloudUnreachableMessage, color: toastPalette.orange, seconds: 10 });
    } finally {
      recoveryDone.abort();
    }
  }

  /**
   * Counts down the time that the player waits, and then lets them into the app. The recovery continues if it isn't
   * done yet. Aborts `searchDeadline` when the time left is needed to create a new cloud user.
   */
  private async _countDownThenLetPlayerIn(searchDeadline: AbortController, recoveryDone: AbortSignal) {
    for (let seconds = maxRecoveryWaitSeconds; seconds > 0; seconds--) {
      this._setSecondsUntilScreenCloses(seconds);
      if (seconds === userCreationReserveSeconds) searchDeadline.abort();
      await pauseForSeconds(1, recoveryDone);
      if (recoveryDone.aborted) return;
    }
    this._letPlayerIntoApp();
  }
  private _setSecondsUntilScreenCloses(seconds: number) {
    this.secondsUntilScreenCloses = seconds;
  }

  /** Waits for the cloud user whom the player had before. Returns whether that user was found. */
  private async _retryUserRecovery(searchDeadline: AbortSignal, trace: RecoveryTrace): Promise<boolean> {
    trace.logStep("RETRY_LOOP_START");
    const userFound = new AbortController();
    const stopListening = platform().on("cloud.user", () => {
      trace.authStateChangesCount++;
      userFound.abort();
    });
    const endOfWait = AbortSignal.any([searchDeadline, userFound.signal]);
    try {
      for (const [n, delay] of userSearchDelaysSeconds.entries()) {
        const attempt = n + 1;
        trace.logStep("RETRY_WAIT_START", { attempt, delay });
        await pauseForSeconds(delay, endOfWait);
        const user = await this._getCurrentUser(trace);
        trace.logStep("RETRY_USER_CHECK", { attempt, userState: user ? "present" : "null", uid: user?.uid ?? "none" });
        if (!user) continue;
        trace.logStep("RETRY_USER_RECOVERED", { attempt, uid: user.uid });
        this._logRestoredUserToAnalytics("retry_exponential_backoff", trace, { attempt });
        this._finalizeOriginalUser(user, trace);
        return true;
      }
      trace.logStep("RETRY_EXHAUSTED_CREATING_ANON", { totalAttempts: userSearchDelaysSeconds.length });
      return false;
    } finally {
      stopListening();
    }
  }

  private _finalizeOriginalUser(user: CloudUser, trace: RecoveryTrace) {
    trace.logStep("FINALIZE_ORIGINAL_USER", { uid: user.uid });
    trace.isOriginalUser = true;
    this._setCloudUser(user);
    the("ProfileUpload").require();
    trace.stopTimer();
    trace.logStep("ORIGINAL_USER_FINALIZED", { totalTimeMs: trace.elapsedMs });
    trace.flushLogToCrashlytics("original_user_recovered", "original");
  }

  private _setIsSettingUpNewUser(isCreating: boolean) {
    this.isSettingUpNewUser = isCreating;
  }
  private _setHasUnfinishedAlertRecovery(lacksAlerts: boolean) {
    this.hasUnfinishedAlertRecovery = lacksAlerts;
  }

  /**
   * Creates a cloud user and recovers the alerts. Returns false if there is still no user or the cloud became
   * unreachable before the alerts were recovered.
   */
  private async _createAnonymousUserAndRecover(trace: RecoveryTrace): Promise<boolean> {
    trace.logStep("ANON_CREATION_START");
    this._setIsSettingUpNewUser(true);
    const { apiKey } = the("UserController");
    const isAppUpdate = currentRunInfo.appUpdatedThisRun;
    const retries = isAppUpdate ? 5 : 3;
    const results = { restoredUser: false, clonedAlerts: false, snapshotRestored: false, sourceUid: null, retries };
    try {
      // Marks the alerts as not recovered before the user is created: if the page closes before the alerts are
      // recovered, the next start must not mistake the new user for the earlier one.
      await prefs.setAlertsToRecover(true);
      const user = await the("AuthService").signInAnon({ isAppUpdate, maxRetries: retries });
      trace.logStep("ANON_SIGN_IN_RESULT", { success: user !== null, uid: user?.uid ?? "none", retries });
      if (!user) {
        trace.logStep("ANON_CREATION_FAILED");
        trace.logResults({ ...results, timedOut: true, error: "auth_recovery_final_timeout" });
        return false;
      }
      const hasPlayerChanged = () => the("UserController").apiKey !== apiKey;
      if (hasPlayerChanged()) return true;
      trace.logStep("ANON_FINALIZING_NEW_USER", { uid: user.uid });
      this._setCloudUser(user);
      // Forces an upload of the player's data, which the new user's document lacks. Stored, so that a reload doesn't
      // prevent the upload.
      the("ProfileUpload").require();
      const { isCloudUnreachable, ...alerts } = await tryRecoverAlerts(user.uid, trace);
      if (hasPlayerChanged()) return true;
      this._setHasUnfinishedAlertRecovery(isCloudUnreachable);
      if (isCloudUnreachable) {
        this.#alertRecoveryRetries.scheduleRetry();
        trace.logResults({
          ...results,
          restoredUser: true,
          timedOut: this.recoveryScreen === null,
          error: "cloud_away",
        });
        return false;
      }
      this.#alertRecoveryRetries.cancelRetries();
      const isReturningPlayer = !(await prefs.getNewToCloud());
      // Clears both marks in this order: if the page closes in between, the next start doesn't mistake a new player for
      // one who has lost their alerts.
      await prefs.setAlertsToRecover(false);
      await prefs.setNewToCloud(false);
      const isRestored = alerts.clonedAlerts || alerts.snapshotRestored;
      if (!isRestored && isReturningPlayer && currentRunInfo.justImportedFromLocalBackup) {
        showDialog("PrefsLocalAfterImportDialog", {});
      } else if (!isRestored && isReturningPlayer) {
        showToast({ text: alertsNotRestoredMessage, color: toastPalette.orange, seconds: 10, closesOnTap: false });
      }
      if (isRestored || isReturningPlayer) unawaited(replaceAndUploadPushToken(), "push address");
      const error = isRestored ? undefined : "alerts_not_recovered";
      trace.logResults({ ...results, ...alerts, restoredUser: true, timedOut: this.recoveryScreen === null, error });
      return true;
    } finally {
      this._setIsSettingUpNewUser(false);
    }
  }
}
