import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { firebaseFunctions } from "../../providers/cloud/firebase_functions.ts";
import { rebuildNotificationChannels } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";

const maxNotificationArrivalMs = 20_000;

const showResultToast = (text: string, color: number, subject: string) =>
  showToast({ text, color, seconds: 5, subject });

/** State of the troubleshooting page: sends a test notification and resets the user's data on the alert server. */
export class AlertsTroubleshootingState {
  isTesting = false;
  isResendingUserData = false;
  /** Text that tells the user how the last test notification went. Empty while it is running. */
  testResultText = "";

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** Sends a test notification over the same way as alerts: through the alert server back to this device. */
  async testNotification() {
    this.isTesting = true;
    this.testResultText = "";
    const notificationArrival = Promise.withResolvers<void>();
    const stopListening = platform().on("notification.shown", ({ channel }) => {
      if (channel.id.startsWith("Alerts test")) notificationArrival.resolve();
    });
    try {
      const isSent = await firebaseFunctions.sendAlertsTroubleshootingTest();
      if (!isSent) {
        this._finishTest("The server can't reach this device: tap Soft Reset below, then test again.");
        return;
      }
      showResultToast("Request sent, please wait for a few seconds...", toastPalette.green, "test");
      const timeoutError = new Error("It was sent, but hasn't arrived here");
      await withTimeout(notificationArrival.promise, maxNotificationArrivalMs, timeoutError).then(
        () => this._finishTest("The test notification has arrived."),
        () => this._finishTest("The server has sent it, but it hasn't arrived here within 20 seconds."),
      );
    } catch (error) {
      log(`Test notification: ${errorText(error)}`);
      const errorMessage = "There was a problem sending the request, no communication with the server!";
      showResultToast(errorMessage, toastPalette.orange, "test");
      this._finishTest(errorMessage);
    } finally {
      stopListening();
    }
  }

  private _finishTest(outcome: string) {
    this.isTesting = false;
    this.testResultText = outcome;
  }

  /**
   * Updates the user's profile, push address and vibration on the alert server, and this device's notification
   * channels. Keeps the alerts. The page calls this a "soft reset".
   */
  async resendUserData() {
    this.isResendingUserData = true;
    try {
      const userApiKey = the("UserController").apiKey;
      const profile = await ApiCallsV1.getOwnProfileBasic();
      if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
      the("UserController").updateProfile(profile);
      const cloud = the("FirestoreHelper");
      await cloud.uploadUsersProfileDetail({ ...profile, userApiKey, userApiKeyValid: true });
      if (!(await cloud.uploadLastActiveTimeAndTokensToFirebase(clock.now()))) throw new Error("nothing was stored");
      const vibration = await prefs.getVibrationPattern();
      unawaited(rebuildNotificationChannels(vibration), "notification channels");
      unawaited(cloud.setVibrationPattern(vibration), "vibration pattern");
      showResultToast("Reset successful", toastPalette.green, "reset");
    } catch (error) {
      log(`Soft reset: ${errorText(error)}`);
      showResultToast("There was an error updating the database, try again later!", toastPalette.orange, "reset");
    }
    runInAction(() => {
      this.isResendingUserData = false;
    });
  }
}
