import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { copyText } from "../../services/copy_text.ts";
import { getNotificationChannelsModifiers, rebuildNotificationChannels } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Age after which the user's details are refreshed. */
const maxDetailsAgeMs = 60_000;

/**
 * Returns whether the game has ever given a usable answer at the configured address of its API, in this response or an
 * earlier one. If not, the address may be wrong.
 */
async function hasGameEverAnswered(response: unknown): Promise<boolean> {
  const { gameApi, usesLocalGame } = platform().config;
  if (usesLocalGame) return true;
  const isAnswer = !(response instanceof ApiError) || response.isFromGame;
  if (isAnswer) await prefs.setAnsweringGameApi(gameApi);
  const answeringApi = await prefs.getAnsweringGameApi();
  // Earlier versions didn't store the address. The game had answered if there is a key.
  return answeringApi === gameApi || (answeringApi === "" && the("UserController").isApiKeyValid);
}

const getWrongApiAddressAdvice = () =>
  `The game has never answered at ${platform().config.gameApi}. If you are online, compare "api" in kuvo.config.json ` +
  "with the address that requests on the game's API page begin with, then start the app again.";

const sanitizeApiKey = (text: string) => text.trim().replace(/[^A-Za-z0-9]+/g, "");

/** State of the settings page and its API key form. */
export class SettingsPageState {
  keyInTextField = "";
  /** Whether the field hides the key. True for a stored key, false while the user types one. */
  isKeyHidden = false;
  /** The key last stored by the app, even if the game has rejected it since. */
  lastStoredApiKey = "";
  /** Validation error of the typed key, found without a request. */
  emptyKeyError = "";
  /** Whether a request that the user started is in progress. */
  isUserRequestedLoadRunning = false;
  /** The loaded player, or null. */
  profile: OwnProfileBasic | null = null;
  /** Why the player couldn't be loaded. `needsRestart`: the user has to correct the configuration and restart the app. */
  loadError: { reason: string; details: string; needsRestart?: boolean } | null = null;
  /** Whether the loaded player's details are open. */
  arePlayerDetailsOpen = false;
  /** Progress of rebuilding the notification channels after the user has changed the vibration. */
  channelsRebuildStatus: "as they were" | "being rebuilt" | "rebuilt" = "as they were";
  /** Whether the page has looked for a stored key. Until then it shows a loading message. */
  hasLookedForStoredKey = false;
  /** Number of the latest request for a player. Responses to earlier requests are ignored. */
  #latestRequestNumber = 0;
  #profileLoadedAt = 0;
  #isCheckingStoredKey = false;

  constructor() {
    makeAutoObservable(this, { profile: observableRef }, { autoBind: true });
    reaction(
      () => the("UserController").isApiKeyRejected,
      // Empties the form, as a new key would otherwise be pasted behind the rejected one.
      (isRejected) => isRejected && this.keyInTextField === this.lastStoredApiKey && this._resetForm(),
    );
    unawaited(this._showAndCheckStoredPlayer(), "settings page");
  }

  setKeyInTextField(text: string) {
    this.keyInTextField = text.slice(0, 30);
    this.emptyKeyError = "";
    // Shows the field's text only after the stored key is fully replaced, so that no part of that key becomes visible.
    if (text.length <= 1) this.isKeyHidden = false;
  }
  private _showStoredKey(key: string) {
    this.setKeyInTextField(key);
    this.lastStoredApiKey = key;
    this.isKeyHidden = true;
  }
  togglePlayerDetails() {
    this.arePlayerDetailsOpen = !this.arePlayerDetailsOpen;
    unawaited(this.refreshPlayerIfOldOrFailed, "API key");
  }

  /**
   * Record with the user's newest known status and life: from the dashboard if that is newer, else the loaded profile.
   */
  get newestStatusAndLife() {
    const newerStatus = find("OwnStatusController")?.statusModel;
    return newerStatus && (newerStatus.serverTime ?? 0) * 1000 > this.#profileLoadedAt ? newerStatus : this.profile;
  }

  /** Updates all notification channels to the chosen vibration and plays it once. */
  changeAndPlayVibration(name: string) {
    the("SettingsProvider").changeVibration(name);
    this.channelsRebuildStatus = "being rebuilt";
    unawaited(this._updateChannelsAndPlayVibration(name), "vibration");
  }

  private async _updateChannelsAndPlayVibration(name: string) {
    const channelsUpdate = rebuildNotificationChannels(name);
    if (platform().config.hasCloud)
      unawaited(() => find("FirestoreHelper")?.setVibrationPattern(name), "vibration pattern");
    const { pattern } = await getNotificationChannelsModifiers(name);
    const { clientDevice } = platform();
    if (name !== "no-vib" && clientDevice.canVibrate()) clientDevice.vibrate(pattern);
    await channelsUpdate;
    this._setFieldsInAction({ channelsRebuildStatus: "rebuilt" });
  }

  private async _showAndCheckStoredPlayer() {
    try {
      const userController = the("UserController");
      if (userController.isApiKeyValid) {
        // Shows the stored profile until the game responds.
        this._setFieldsInAction({ profile: userController.basic });
        this._showStoredKey(userController.apiKey);
        unawaited(this._checkStoredKey(userController.apiKey), "API key");
      }
    } finally {
      runInAction(() => {
        this.hasLookedForStoredKey = true;
      });
    }
  }

  /** Loads the player of the typed key. Called by "Load", "Reload" and the Enter key. */
  async signInWithTypedKey() {
    const key = sanitizeApiKey(this.keyInTextField);
    if (key === "") this._setFieldsInAction({ emptyKeyError: "The API Key is empty!" });
    else await this.getApiDetails(key, true);
  }

  /**
   * Repeats the request for the stored key after an error, and refreshes details older than a minute.
   * `areDetailsVisible`: whether the user sees the details.
   */
  async refreshPlayerIfOldOrFailed(areDetailsVisible = this.arePlayerDetailsOpen) {
    const { apiKey } = the("UserController");
    const isRefreshDue =
      this.loadError || (areDetailsVisible && clock.getMsSince(this.#profileLoadedAt) >= maxDetailsAgeMs);
    if (isRefreshDue && apiKey !== "" && !this.isUserRequestedLoadRunning && this.keyInTextField === apiKey)
      await this._checkStoredKey(apiKey);
  }

  /** Checks the stored key in the background. The user may load another key meanwhile. */
  private async _checkStoredKey(apiKey: string) {
    if (this.#isCheckingStoredKey) return;
    this.#isCheckingStoredKey = true;
    await this.getApiDetails(apiKey, false, false).finally(() => {
      this.#isCheckingStoredKey = false;
    });
  }

  /** Returns to the stored key after another key has failed. */
  async returnToStoredKey() {
    const { apiKey } = the("UserController");
    this._showStoredKey(apiKey);
    await this.getApiDetails(apiKey, false, true);
  }

  async copyApiKey() {
    await copyText(this.profile?.userApiKey ?? "", {
      text: "API key copied to the clipboard, be careful!",
      color: toastPalette.blue,
      seconds: 4,
    });
  }

  async removeApiKey() {
    this._resetForm();
    await the("UserController").removeUserAndSignOutOfServers();
  }

  /** Returns to an empty form, and ignores the responses to pending requests. */
  private _resetForm() {
    this.#latestRequestNumber++;
    this.isUserRequestedLoadRunning = false;
    this.keyInTextField = "";
    this.lastStoredApiKey = "";
    this.isKeyHidden = false;
    this.profile = null;
    this.loadError = null;
    this.arePlayerDetailsOpen = false;
  }

  /**
   * Loads the player of the API key `currentKey`, then stores both as the app's user. `userTriggered`: true after a tap
   * on a button, which also registers the user in the cloud. `isLoading`: whether to show the progress.
   */
  async getApiDetails(currentKey: string, userTriggered: boolean, isLoading = userTriggered) {
    this._setFieldsInAction({ isUserRequestedLoadRunning: isLoading });
    const requestNumber = ++this.#latestRequestNumber;
    try {
      const profileResponse = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: currentKey });
      const isApiAddressRight = await hasGameEverAnswered(profileResponse);
      if (requestNumber !== this.#latestRequestNumber) return;
      if (!userTriggered && this.keyInTextField !== currentKey) {
        // Ignores the response, because the user has started to type another key.
        this._setFieldsInAction({ isUserRequestedLoadRunning: false });
        return;
      }
      if (profileResponse instanceof ApiError) {
        // Keeps the loaded profile after a temporary error in the background.
        if (!userTriggered && this.profile && this.#profileLoadedAt > 0 && !profileResponse.isKeyRejected) {
          this._setFieldsInAction({ isUserRequestedLoadRunning: false });
          return;
        }
        const { zendraErrorDetails: reason, kuvoErrorDetails: details } = profileResponse;
        const loadError = isApiAddressRight
          ? // Leaves out web pages, such as one about the game's maintenance.
            { reason, details: /<[a-z!]/i.test(details) ? "" : details }
          : { reason: `${reason}. ${getWrongApiAddressAdvice()}`, details: "", needsRestart: true };
        this._setFieldsInAction({ isUserRequestedLoadRunning: false, profile: null, loadError });
        return;
      }
      const profile = { ...profileResponse, userApiKey: currentKey, userApiKeyValid: true };
      // Marks the user as new until the cloud knows them. After a reload during the sign-in, the app then doesn't
      // report lost alerts.
      if (userTriggered) unawaited(prefs.setNewToCloud(true), "new player");
      the("UserController").setUserDetails(profile);
      this.#profileLoadedAt = clock.now();
      this._setFieldsInAction({ isUserRequestedLoadRunning: false, loadError: null, profile });
      this._showStoredKey(currentKey);
      if (!userTriggered) return;
      this._setFieldsInAction({ arePlayerDetailsOpen: false });
      // Recorded before the cloud's response, because the page may be closed while waiting for it.
      unawaited(the("StatsController").logFirstLoginEver(), "usage");
      await this._registerPlayerInCloud(profile);
    } catch (error) {
      this._setFieldsInAction({ isUserRequestedLoadRunning: false });
      log(`KUVO Crash at LOAD API KEY. Error: ${errorText(error)}`);
      logErrorToCrashlytics("KUVO Crash at LOAD API KEY", error);
    }
  }

  private async _registerPlayerInCloud(profile: OwnProfileBasic) {
    // Makes the app retry the registration later if it fails here or the page is reloaded.
    the("ProfileUpload").require();
    // Waits until the previous player's data is deleted, which could otherwise delete the new player's.
    await the("UserController").whenPreviousPlayerSignedOut;
    // Renews the push registration, which removing a key cancels.
    unawaited(platform().push.getUserPushToken(), "push registration");
    try {
      await the("AuthRecovery").signInAfterKeyEntry();
      // Skips the update if the user has removed or changed the key during the sign-in.
      if (the("UserController").apiKey === profile.userApiKey) await the("ProfileUpload").runIfDue();
    } catch (error) {
      log(`Settings: the cloud operations failed: ${errorText(error)}`);
    }
  }

  private _setFieldsInAction(
    changedFields: Partial<
      Pick<
        this,
        | "isUserRequestedLoadRunning"
        | "profile"
        | "loadError"
        | "arePlayerDetailsOpen"
        | "channelsRebuildStatus"
        | "emptyKeyError"
      >
    >,
  ) {
    Object.assign(this, changedFields);
  }
}
