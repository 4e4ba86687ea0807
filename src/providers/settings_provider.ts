import { observable, runInAction } from "mobx";
import { find } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "../services/prefs.ts";
import { defaultAccountSettings } from "../services/prefs_table.ts";
import { WebviewConfig } from "../services/webview_config.ts";
import { Broadcast } from "../utils/broadcast.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { objectOrUndefined, textOrUndefined } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { createSamePlayerCheck } from "./same_player_check.ts";
import { remoteConfigDefaultsAndKeys, settingFields } from "./setting_fields.ts";
import { createSettingsHolderClass, type SettableBooleanFieldName } from "./settings_holder.ts";
import { deleteSavedSession } from "./web_view/login_session.ts";

type SettingFieldName = keyof typeof settingFields;
export type SettableBooleanSettingName = SettableBooleanFieldName<typeof settingFields>;
type SettingFieldValue<F extends SettingFieldName> = (typeof settingFields)[F]["defaultValue"];
type RemoteConfigSettings = {
  [F in keyof typeof remoteConfigDefaultsAndKeys]: (typeof remoteConfigDefaultsAndKeys)[F][0] extends boolean
    ? boolean
    : string;
};

const StoredSettingsBase = createSettingsHolderClass(settingFields);

/** Adds the settings that come from remote configuration, which are never stored. */
class StoredAndRemoteSettings extends StoredSettingsBase {
  private readonly _remoteValues = observable<Record<string, boolean | string>>(
    Object.fromEntries(
      Object.entries(remoteConfigDefaultsAndKeys).map(([field, [defaultValue]]) => [field, defaultValue]),
    ),
  );

  static {
    for (const field of Object.keys(remoteConfigDefaultsAndKeys)) {
      Object.defineProperty(StoredAndRemoteSettings.prototype, field, {
        get(this: StoredAndRemoteSettings) {
          return this._remoteValues[field];
        },
        set(this: StoredAndRemoteSettings, value: boolean | string) {
          runInAction(() => {
            this._remoteValues[field] = value;
          });
        },
      });
    }
  }
}

const SettingsBase = StoredAndRemoteSettings as new () => StoredAndRemoteSettings & RemoteConfigSettings;

/** The app-wide settings, including the switches from remote configuration. */
export class SettingsProvider extends SettingsBase {
  /** Requests to open the drawer, by the menu button or by the back gesture on a drawer section. */
  readonly openDrawerRequests = new Broadcast<"menu" | "back">();
  /** Requests to leave a page above a drawer section, by the back gesture. */
  readonly goBackRequests = new Broadcast<true>();

  private _loadPromise: Promise<void> | undefined;
  private _isLoaded = false;

  /** Resolves once the stored settings are loaded. */
  get whenLoaded(): Promise<void> {
    this._loadPromise ??= this.loadPreferences();
    return this._loadPromise;
  }

  /**
   * Loads the stored settings, and applies those for debug messages and screen rotation. Also updates the user agent of
   * the in-app browser.
   */
  async loadPreferences() {
    // Not awaited yet, so that the device is queried while the settings are loaded.
    const userAgentUpdate = new WebviewConfig()
      .generateUserAgentForUser()
      .catch((error) => log(`The device can't be read: ${errorText(error)}`));
    await this._load();
    if (this.drawerSectionOrder.length + this.drawerSectionHidden.length === 0) this.drawerSectionHidden = ["divider2"];
    await userAgentUpdate;
    this._isLoaded = true;
    currentRunInfo.debugMessagesEnabled = this.debugMessages;
    unawaited(platform().clientDevice.setRotationAllowed(this.allowScreenRotation), "screen rotation");
  }

  /** Resets the previous player's settings in memory, after another player has signed in and the store is cleared. */
  resetPlayerSettingsInMemory() {
    this._resetFieldsInMemory(defaultAccountSettings);
  }

  /** Shows or hides organized crimes on the dashboard. Hiding them also forgets the single crime that was hidden. */
  changeOCrimesEnabled(enabled: boolean) {
    if (!enabled) this._setAndStore("oCrimeDisregarded", 0);
    this._setAndStore("oCrimesEnabled", enabled);
  }

  override get restoreSessionCookie() {
    return super.restoreSessionCookie;
  }
  override set restoreSessionCookie(enabled: boolean) {
    this._setAndStore("restoreSessionCookie", enabled);
    if (!enabled) unawaited(deleteSavedSession(), "session cookie");
  }

  override get debugMessages() {
    return super.debugMessages;
  }
  override set debugMessages(enabled: boolean) {
    currentRunInfo.debugMessagesEnabled = enabled;
    this._setAndStore("debugMessages", enabled);
  }

  /**
   * Changes a setting based on its stored value, such as a list that gets a new entry. Waits until that value is
   * loaded.
   */
  private _changeOnceLoaded<F extends SettingFieldName>(
    field: F,
    getNewValue: (currentValue: SettingFieldValue<F>) => SettingFieldValue<F>,
  ) {
    const applyChange = () => this._setAndStore(field, getNewValue(this[field] as SettingFieldValue<F>));
    if (this._isLoaded) applyChange();
    else unawaited(this.whenLoaded.then(applyChange), field);
  }

  /** Marks a step of a guided tour as seen. */
  addShowCase(id: string) {
    this._changeOnceLoaded("showCases", (shown) => (shown.includes(id) ? shown : [...shown, id]));
  }
  /** Marks a step of a guided tour as unseen, after a dialog has ended the tour before that step. */
  markGuidedTourStepUnseen(id: string) {
    this._changeOnceLoaded("showCases", (shown) => shown.filter((one) => one !== id));
  }
  clearShowCases() {
    this._setAndStore("showCases", []);
  }

  /** Lets fully locked tabs navigate between the pages that match two address patterns, in both directions. */
  addLockedTabNavigationException(firstPattern: string, secondPattern: string) {
    this._changeOnceLoaded("lockedTabsNavigationExceptions", (pairs) => [...pairs, [firstPattern, secondPattern]]);
  }
  removeLockedTabNavigationException(index: number) {
    this._changeOnceLoaded("lockedTabsNavigationExceptions", (pairs) => pairs.toSpliced(index, 1));
  }

  changeAllowScreenRotation(allowed: boolean) {
    unawaited(platform().clientDevice.setRotationAllowed(allowed), "screen rotation");
    this._setAndStore("allowScreenRotation", allowed);
  }

  changeHighRefreshRateEnabled(enabled: boolean) {
    this._setAndStore("highRefreshRateEnabled", enabled);
    unawaited(this.configureRefreshRate(), "refresh rate");
  }

  async configureRefreshRate() {
    const on = this.highRefreshRateEnabled;
    try {
      const isApplied = await platform().clientDevice.requestHighRefreshRate(on);
      const actionName = on ? "enable" : "disable";
      log(isApplied ? `High refresh rate ${actionName}d successfully` : `Failed to ${actionName} high refresh rate`);
    } catch (error) {
      log(`Error configuring refresh rate: ${errorText(error)}`);
    }
  }

  /** Returns the refresh rates of the display. Empty if the device doesn't provide them. */
  async getRefreshRateInfo(): Promise<Record<string, number>> {
    try {
      return await platform().clientDevice.getRefreshRateInfo();
    } catch (error) {
      log(`Error getting refresh rate info: ${errorText(error)}`);
      return {};
    }
  }

  /**
   * Asks the game whether the user's faction uses the newer organized crimes ("OC v2") and stores the answer in
   * `playerInOCv2`.
   */
  async checkIfUserIsOnOCv2() {
    if (await prefs.getPlayerInOCv2()) {
      log("Player already in OC v2: no check needed");
      return;
    }
    const isSamePlayer = createSamePlayerCheck();
    const reply = await find("ApiCallsV2")?.getUserOC2Crime_v2();
    // Ignores the response if another player has signed in meanwhile. Their faction may still use the older crimes, and
    // a stored "v2" is never checked again.
    if (!reply || !isSamePlayer()) return;
    const crime = objectOrUndefined(reply.organizedCrime);
    if (textOrUndefined(crime?.get("error")) === "Must be migrated to organized crimes 2.0") {
      // The dashboard repeats this check each minute, which would fill the log and write to the disk.
      if (!this.playerInOCv2) return;
      this.playerInOCv2 = false;
      log("Switching player to OC v1");
    } else if (crime && !crime.hasValue("error") && crime.hasValue("id")) {
      this.playerInOCv2 = true;
      log("Switching player to OC v2");
    } else {
      log("Can't verify if player is in OC v2, keeping OC v1");
    }
  }
}
