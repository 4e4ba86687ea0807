import { makeAutoObservable, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Whether the user's API key may read the faction's attacks. */
export type FactionAccessCheckState = "checking" | "granted" | "denied" | "unverifiable";

/** Subject of all toasts about retaliation alerts. A new toast replaces an earlier one with the same subject. */
const replaceableToastSubject = "retaliation alerts";

/** State of the alerts page: the device's push address, and the user's access to the faction's attacks. */
export class AlertsSettingsState {
  /** False if this device has no push address, so that no alert can arrive. */
  hasPushAddress = true;
  private _factionAccessCheckState: FactionAccessCheckState = "checking";
  /** API key to which `_factionAccessCheckState` belongs. */
  private _checkedApiKey = "";

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
    // Checks the push address again when the notification permission changes, because some browsers create the address
    // only then.
    find("DeviceNotifications")?.availabilityStream.listenWithCurrentValue(() =>
      unawaited(this._updateHasPushAddress(), "push address"),
    );
  }

  /** Access of the current API key; "checking" until it has been checked. */
  get factionAccess(): FactionAccessCheckState {
    return this._checkedApiKey === the("UserController").apiKey ? this._factionAccessCheckState : "checking";
  }

  /** Refreshes the alerts, the faction access and the push address. Called each time the page is shown. */
  async onShown() {
    unawaited(the("SendbirdController").updateFactionAndCompanyPreferences(), "chat preferences");
    await Promise.all([the("FirestoreHelper").loadDocument(), this.checkFactionAccess(), this._updateHasPushAddress()]);
    // Sends the user's profile and push address again if the cloud lacks them. Without them, no alert arrives.
    unawaited(the("ProfileUpload").runIfDue(), "cloud profile");
    await this._reportChangedFactionAccess();
  }

  /**
   * Tells the alert server if the user's API key has gained or lost access to the faction's attacks while retaliation
   * alerts are on. Without access, the alerts depend on another member's key.
   */
  private async _reportChangedFactionAccess() {
    const alerts = the("FirestoreHelper");
    const { user, isCloudUnreachable } = alerts;
    const { factionAccess } = this;
    if (!user?.retalsNotification || isCloudUnreachable || !(factionAccess === "granted" || factionAccess === "denied"))
      return;
    const host = factionAccess === "granted";
    if (user.retalsNotificationHost !== host) await alerts.toggleRetaliationNotification(true, { host });
  }

  private async _updateHasPushAddress() {
    const pushToken = await platform()
      .push.getUserPushToken()
      // Returns undefined (unknown) after a timeout, because it doesn't mean that the push address is missing.
      .catch((error) => (hasErrorKind(error, "timeout") ? undefined : null));
    runInAction(() => {
      this.hasPushAddress = pushToken !== null;
    });
  }

  async checkFactionAccess() {
    const { apiKey } = the("UserController");
    // Keeps a known answer until the new one arrives, so that settings which depend on it don't disappear meanwhile.
    if (this._checkedApiKey !== apiKey || this._factionAccessCheckState === "unverifiable")
      this._factionAccessCheckState = "checking";
    this._checkedApiKey = apiKey;
    const response = await ApiCallsV1.getFactionAttacks();
    runInAction(() => {
      if (this._checkedApiKey !== apiKey) return;
      if (!(response instanceof ApiError)) this._factionAccessCheckState = "granted";
      else if (response.isAccessDenied) this._factionAccessCheckState = "denied";
      // Marks the access as unverifiable after any other error, unless another check has already found the answer.
      else if (this._factionAccessCheckState === "checking") this._factionAccessCheckState = "unverifiable";
    });
  }

  /**
   * Switches retaliation alerts, or shows a toast if that isn't possible. Resolves to true if they are now on and the
   * user's key has faction access: the page then scrolls to their further settings.
   */
  async setRetaliationAlertOrShowToast(on: boolean): Promise<boolean> {
    const alerts = the("FirestoreHelper");
    if (on && this.factionAccess === "unverifiable") await this.checkFactionAccess();
    const { factionAccess } = this;
    if (on && factionAccess !== "granted" && factionAccess !== "denied") {
      showToast({
        text: "It's not possible to activate this alert now (Zendra Kuvo can't verify whether you have proper Faction API permissions).\n\nPlease try again later!",
        color: toastPalette.orange,
        seconds: 6,
        subject: replaceableToastSubject,
      });
      return false;
    }
    const switchPromise = alerts.toggleRetaliationNotification(on, { host: factionAccess === "granted" });
    if (!on || factionAccess === "granted") return (await switchPromise) && on;
    if (await switchPromise) {
      showToast({
        text: "You have no faction API permissions (talk to your leadership about it).\n\nThis alert has been activated, but it won't work unless someone with proper permissions in your faction activates it as well.",
        color: toastPalette.orange,
        seconds: 10,
        subject: replaceableToastSubject,
      });
    }
    return false;
  }
}

/** Warns users who only want to share their key's faction access that they won't get retaliation alerts themselves. */
export function warnUserGetsNoRetalAlerts() {
  showToast({
    text: "Please make sure that you understand the consequences of this setting by reading the information dialog.\n\nYou will NOT receive relation alerts.",
    color: toastPalette.blue,
    seconds: 6,
    subject: replaceableToastSubject,
  });
}
