import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { firebaseFunctions } from "../../providers/cloud/firebase_functions.ts";
import { rebuildNotificationChannels } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const arrivalMs = 20_000;

const tell = (text: string, color: number, about: string) => showToast({ text, color, seconds: 5, about });

/** Finds out why alerts don't come, and sets up anew what the server knows. */
export class AlertsTroubleshootingState {
  isTesting = false;
  isResetting = false;
  /** Where the last test notification ended. */
  outcome = "";

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** A push that goes the way of all alerts: through the server back to this device. */
  async testNotification() {
    this.isTesting = true;
    this.outcome = "";
    const arrival = Promise.withResolvers<void>();
    const stop = platform().on("notification.shown", ({ channel }) => {
      if (channel.id.startsWith("Alerts test")) arrival.resolve();
    });
    try {
      const isSent = await firebaseFunctions.sendAlertsTroubleshootingTest();
      if (!isSent) {
        this._end("The server has no way to this device: tap Soft Reset below, then test again.");
        return;
      }
      tell("Request sent, please wait for a few seconds...", toastColors.green, "test");
      const late = new Error("It was sent, but hasn't arrived here");
      await inTime(arrival.promise, arrivalMs, late).then(
        () => this._end("The test notification has arrived."),
        () => this._end("The server has sent it, but it hasn't arrived here within 20 seconds."),
      );
    } catch (error) {
      log(`Test notification: ${errorText(error)}`);
      const text = "There was a problem sending the request, no communication with the server!";
      tell(text, toastColors.orange, "test");
      this._end(text);
    } finally {
      stop();
    }
  }

  private _end(outcome: string) {
    this.isTesting = false;
    this.outcome = outcome;
  }

  /** Who the player is, how this device is reached and how it vibrates. Their alerts stay. */
  async softReset() {
    this.isResetting = true;
    try {
      const userApiKey = the("UserController").apiKey;
      const profile = await ApiCallsV1.getOwnProfileBasic();
      if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
      const cloud = the("FirestoreHelper");
      await cloud.uploadUsersProfileDetail({ ...profile, userApiKey, userApiKeyValid: true });
      if (!(await cloud.uploadLastActiveTimeAndTokensToFirebase(clock.now()))) throw new Error("nothing was stored");
      const vibration = await prefs.getVibrationPattern();
      unawaited(rebuildNotificationChannels(vibration), "notification channels");
      unawaited(cloud.setVibrationPattern(vibration), "vibration pattern");
      tell("Reset successful", toastColors.green, "reset");
    } catch (error) {
      log(`Soft reset: ${errorText(error)}`);
      tell("There was an error updating the database, try again later!", toastColors.orange, "reset");
    }
    runInAction(() => {
      this.isResetting = false;
    });
  }
}
