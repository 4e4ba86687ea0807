import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";

/**
 * Minimum time between two uploads, unless one is required sooner. The alert server switches all alerts off after five
 * days without an upload. Half a day lets someone who opens the app daily, at varying hours, cause an upload each day.
 */
const minIntervalMs = 43_200_000;

/** Whether this device's push token differs from the one that the cloud knows. */
async function hasNewPushToken(): Promise<boolean> {
  const token = await platform()
    .push.getUserPushToken()
    .catch(() => null);
  return token !== null && token !== (await prefs.getFCMToken());
}

/**
 * Uploads the user's profile, this device's push token and the time to the cloud. Without them, the alert server doesn't
 * know whom to alert, and where.
 */
export class ProfileUpload {
  private _queue: Promise<void> = Promise.resolve();

  /** Makes an upload due at once. This is stored, so that a reload or a failed upload doesn't prevent it. */
  require() {
    the("SettingsProvider").updateLastUsed(0);
  }

  /** Whether the alert server knows the user and this device's push token. */
  get isDone(): boolean {
    return the("SettingsProvider").lastAppUse > 0;
  }

  get isDue(): boolean {
    return !this.isDone || clock.getMsSince(the("SettingsProvider").lastAppUse) >= minIntervalMs;
  }

  /** Uploads if that is due. Calls run one after the other, so that a second call finds the upload done. */
  runIfDue(): Promise<void> {
    this._queue = this._queue
      .then(() => this._checkIfDueAndUpload())
      .catch((error) => log(`Upload of the user's profile: ${errorText(error)}`));
    return this._queue;
  }

  private async _checkIfDueAndUpload() {
    const cloud = find("FirestoreHelper");
    const { basic, isApiKeyValid, apiKey } = the("UserController");
    const now = clock.now();
    if (!platform().config.hasCloud || !cloud || !basic || !isApiKeyValid) return;
    // Until the alert server knows a new push token, alerts don't reach this device.
    if (await hasNewPushToken()) this.require();
    if (!this.isDue) return;
    // Uploads nothing while lost alerts are being recovered. A cloud document without alerts would replace the copy
    // from which they are restored.
    if (await prefs.getAlertsToRecover()) return;
    await cloud.uploadUsersProfileDetail(basic);
    if (!(await cloud.uploadLastActiveTimeAndTokensToFirebase(now))) return;
    await cloud.setVibrationPattern(await prefs.getVibrationPattern());
    // Marks the upload as done, unless another player has signed in meanwhile, whose upload is still due.
    if (the("UserController").apiKey === apiKey) the("SettingsProvider").updateLastUsed(now);
  }
}
