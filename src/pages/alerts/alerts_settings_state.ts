import { makeAutoObservable, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Whether the player's key may read the faction's attacks. */
export type FactionAccess = "checking" | "granted" | "denied" | "unverifiable";

const about = "retaliation alerts";

/** What the alerts page has to know beside the alerts themselves. */
export class AlertsSettingsState {
  /** False: this device has no address for pushes, so no alert can come. */
  canArrive = true;
  private _access: FactionAccess = "checking";
  /** Whose access that is. */
  private _key = "";

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
    // A browser may get its address only once it may show notifications.
    find("DeviceNotices")?.state.listen(() => unawaited(this._findToken(), "push address"));
  }

  get access(): FactionAccess {
    return this._key === the("UserController").apiKey ? this._access : "checking";
  }

  /** The player sees the page, for the first time or again. */
  async open() {
    unawaited(the("SendbirdController").updateFactionAndCompanyPreferences(), "chat preferences");
    const checked = this.access === "granted" ? undefined : this.checkAccess();
    await Promise.all([the("FirestoreHelper").refresh(), checked, this._findToken()]);
    // It may have missed who plays or how to reach this device: nothing would arrive.
    unawaited(() => find("DrawerPageState")?.tellCloud(), "cloud profile");
    await this._shareNewRights();
  }

  /** Switched on before the player's key could read the attacks, it would go on waiting for somebody else's. */
  private async _shareNewRights() {
    const alerts = the("FirestoreHelper");
    const { user, fault } = alerts;
    const isNew = this.access === "granted" && user?.retalsNotification && !user.retalsNotificationHost;
    if (isNew && !fault) await alerts.toggleRetaliationNotification(true);
  }

  private async _findToken() {
    const token = await platform()
      .push.token()
      // A computer that doesn't answer says nothing of the alerts.
      .catch((error) => (isFailure(error, "timeout") ? undefined : null));
    runInAction(() => {
      this.canArrive = token !== null;
    });
  }

  async checkAccess() {
    const { apiKey } = the("UserController");
    if (this._key !== apiKey || this._access !== "denied") this._access = "checking";
    this._key = apiKey;
    const answer = await ApiCallsV1.getFactionAttacks();
    runInAction(() => {
      if (this._key !== apiKey) return;
      if (!(answer instanceof ApiError)) this._access = "granted";
      else if (answer.isRefusal) this._access = "denied";
      // Another question may have been answered meanwhile.
      else if (this._access === "checking") this._access = "unverifiable";
    });
  }

  /** Resolves to true when it is on and the key has rights that can be shared: there is more to choose then. */
  async turnRetaliation(on: boolean): Promise<boolean> {
    const alerts = the("FirestoreHelper");
    if (on && this.access === "unverifiable") await this.checkAccess();
    const { access } = this;
    if (on && access !== "granted" && access !== "denied") {
      showToast({
        text: "It's not possible to activate this alert now (Zendra Kuvo can't verify whether you have proper Faction API permissions).\n\nPlease try again later!",
        color: toastColors.orange,
        seconds: 6,
        about,
      });
      return false;
    }
    const changed = alerts.toggleRetaliationNotification(on, { host: access === "granted" });
    if (!on || access === "granted") return (await changed) && on;
    if (await changed) {
      showToast({
        text: "You have no faction API permissions (talk to your leadership about it).\n\nThis alert has been activated, but it won't work unless someone with proper permissions in your faction activates it as well.",
        color: toastColors.orange,
        seconds: 10,
        about,
      });
    }
    return false;
  }
}

export function warnOfDonorship() {
  showToast({
    text: "Please make sure that you understand the consequences of this setting by reading the information dialog.\n\nYou will NOT receive relation alerts.",
    color: toastColors.blue,
    seconds: 6,
    about,
  });
}
