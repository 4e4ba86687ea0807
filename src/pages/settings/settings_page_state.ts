import { makeAutoObservable, observableRef, runInAction } from "mobx";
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
import { toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** After this long the player's status may well be another. */
const freshMs = 60_000;

const sanitizeApiKey = (text: string) => text.trim().replace(/[^A-Za-z0-9]+/g, "");

/** The settings page's own values, and the entry of the player's key. */
export class SettingsPageState {
  keyText = "";
  /** It is one that the app knows, and not what the player is typing. */
  isKeyHidden = false;
  /** The last one that the app knew, also when the game takes it no longer. */
  knownKey = "";
  /** What is wrong with the typed key before anyone is asked. */
  keyProblem = "";
  /** The player waits for the game's answer. */
  loading = false;
  /** The loaded player; null while none is. */
  profile: OwnProfileBasic | null = null;
  error: { reason: string; details: string } | null = null;
  /** Whether the loaded player's details show. */
  cardOpen = false;
  /** How far the change of the vibration has come. */
  channels: "as they were" | "being rebuilt" | "rebuilt" = "as they were";
  restored = false;
  /** Counts what was asked of the key: an answer to anything but the latest comes too late. */
  private _asked = 0;
  private _loadedAt = 0;
  private _isLooking = false;

  constructor() {
    makeAutoObservable<this, "_asked" | "_loadedAt" | "_isLooking">(
      this,
      { profile: observableRef, _asked: false, _loadedAt: false, _isLooking: false },
      { autoBind: true },
    );
    unawaited(this._restorePreferences(), "settings page");
  }

  setKeyText(text: string) {
    this.keyText = text.slice(0, 30);
    this.keyProblem = "";
    // Not even a part of the old key shows beside the first letter of another.
    if (text.length <= 1) this.isKeyHidden = false;
  }
  private _showKnownKey(key: string) {
    this.setKeyText(key);
    this.knownKey = key;
    this.isKeyHidden = true;
  }
  toggleCard() {
    this.cardOpen = !this.cardOpen;
    unawaited(this.lookAgain, "API key");
  }

  /** How the player is; the dashboard may have read it since. */
  get condition() {
    const read = find("OwnStatusController")?.statusModel;
    return read && (read.serverTime ?? 0) * 1000 > this._loadedAt ? read : this.profile;
  }

  /** Every alert's channel is made anew with the chosen vibration, which is played once. */
  changeVibration(name: string) {
    the("SettingsProvider").changeVibration(name);
    this.channels = "being rebuilt";
    unawaited(this._useVibration(name), "vibration");
  }

  private async _useVibration(name: string) {
    const rebuilt = rebuildNotificationChannels(name);
    unawaited(() => find("FirestoreHelper")?.setVibrationPattern(name), "vibration pattern");
    const { pattern } = await getNotificationChannelsModifiers(name);
    const { hand } = platform();
    if (name !== "no-vib" && hand.canVibrate()) hand.vibrate(pattern);
    await rebuilt;
    this._set({ channels: "rebuilt" });
  }

  private async _restorePreferences() {
    try {
      const user = the("UserController");
      if (user.isApiKeyValid) {
        // Known from last time; the game's news of them take their place.
        this._set({ profile: user.basic });
        this._showKnownKey(user.apiKey);
        unawaited(this._look(user.apiKey), "API key");
      }
    } finally {
      runInAction(() => {
        this.restored = true;
      });
    }
  }

  /** "Load", "Reload" and Enter in the key's field. */
  async loadTypedKey() {
    const key = sanitizeApiKey(this.keyText);
    if (key === "") this._set({ keyProblem: "The API Key is empty!" });
    else await this.getApiDetails(key, true);
  }

  /** A key that is kept while the game doesn't answer is looked at until it does, open details before they grow old. */
  async lookAgain(isWatched = this.cardOpen) {
    const { apiKey } = the("UserController");
    const isDue = this.error || (isWatched && clock.since(this._loadedAt) >= freshMs);
    if (isDue && apiKey !== "" && !this.loading && this.keyText === apiKey) await this._look(apiKey);
  }

  /** Without the player, who may load another key meanwhile. */
  private async _look(apiKey: string) {
    if (this._isLooking) return;
    this._isLooking = true;
    await this.getApiDetails(apiKey, false, false).finally(() => {
      this._isLooking = false;
    });
  }

  /** Another key didn't work. */
  async useKeptKey() {
    const { apiKey } = the("UserController");
    this._showKnownKey(apiKey);
    await this.getApiDetails(apiKey, false, true);
  }

  async copyKey() {
    await copyText(this.profile?.userApiKey ?? "", {
      text: "API key copied to the clipboard, be careful!",
      color: toastColors.blue,
      seconds: 4,
    });
  }

  async removeKey() {
    this._asked++;
    this.loading = false;
    this.keyText = "";
    this.knownKey = "";
    this.isKeyHidden = false;
    this.profile = null;
    this.error = null;
    this.cardOpen = false;
    await the("UserController").removeKey();
  }

  /** Loads the player with this key. `userTriggered`: the player pressed a button, so the cloud side is set up too. */
  async getApiDetails(currentKey: string, userTriggered: boolean, loading = userTriggered) {
    this._set({ loading });
    const asked = ++this._asked;
    try {
      const answer = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: currentKey });
      if (asked !== this._asked) return;
      if (!userTriggered && this.keyText !== currentKey) {
        // The player is typing another one.
        this._set({ loading: false });
        return;
      }
      if (answer instanceof ApiError) {
        // What the game told a while ago says more than an error that nobody asked for.
        if (!userTriggered && this.profile && this._loadedAt > 0 && answer.errorId !== 2) {
          this._set({ loading: false });
          return;
        }
        this._set({
          loading: false,
          profile: null,
          error: { reason: answer.zendraErrorDetails, details: answer.kuvoErrorDetails },
        });
        // Only the game's "incorrect key" ends the login; neither a bad connection does, nor another key that is mistyped.
        const user = the("UserController");
        if (answer.errorId === 2 && currentKey === user.apiKey) user.removeUser();
        return;
      }
      const profile = { ...answer, userApiKey: currentKey, userApiKeyValid: true };
      // Until the cloud has them. Whoever loads the app anew before hasn't lost any alerts.
      if (userTriggered) unawaited(prefs.setNewToCloud(true), "new player");
      the("UserController").setUserDetails(profile);
      this._loadedAt = clock.now();
      this._set({ loading: false, error: null, profile });
      this._showKnownKey(currentKey);
      if (!userTriggered) return;
      this._set({ cardOpen: false });
      // Not after a slow cloud: the page may end before that answers.
      unawaited(the("StatsController").logFirstLoginEver(), "usage");
      await this._setUpCloud(profile);
    } catch (error) {
      this._set({ loading: false });
      log(`KUVO Crash at LOAD API KEY. Error: ${errorText(error)}`);
      logErrorToCrashlytics("KUVO Crash at LOAD API KEY", error);
    }
  }

  private async _setUpCloud(profile: OwnProfileBasic) {
    const settings = the("SettingsProvider");
    // Should it fail, or the page be loaded anew meanwhile, the shell tells the cloud of this player.
    settings.updateLastUsed(0);
    // Else what a slow cloud still deletes would be the new player's.
    await the("UserController").left;
    // Removing a key ends the pushes to this device.
    unawaited(platform().push.token(), "push registration");
    try {
      await the("AuthRecovery").signIn();
      // Meanwhile the player may have removed the key, or loaded another one.
      if (the("UserController").apiKey === profile.userApiKey) await find("DrawerPageState")?.tellCloud();
    } catch (error) {
      log(`Settings: the cloud operations failed: ${errorText(error)}`);
    }
  }

  private _set(values: Partial<Pick<this, "loading" | "profile" | "error" | "cardOpen" | "channels" | "keyProblem">>) {
    Object.assign(this, values);
  }
}
