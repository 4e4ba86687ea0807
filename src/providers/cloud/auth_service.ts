import type { CloudUser } from "../../platform/cloud.ts";
import { reportErrorWithLog } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";

const logAuthStep = (text: string) => log(`🔒 FirebaseAuth: ${text}`, "AUTH CHECKS");
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
const signInAttemptTimeoutMs = 15_000;

/** Whether trying again at once can't help or would make the problem worse. */
const isRetryPointless = (error: unknown) => /network-request-failed|too-many-requests/.test(errorText(error));

const signInWithTimeout = (): Promise<CloudUser | null> =>
  withTimeout(platform().cloud.signInAnonymously(), signInAttemptTimeoutMs, new Error("No answer within 15 s"));

/**
 * Signs in the player's anonymous cloud user. That user's id is the name of the cloud document with the player's
 * alerts.
 */
export class AuthService {
  /**
   * Signs in, with several attempts and with longer pauses after an update of the app. Returns null if all attempts
   * failed; never throws.
   */
  async signInAnon({ isAppUpdate = false, maxRetries = 3 } = {}): Promise<CloudUser | null> {
    for (let i = 1; i <= maxRetries; i++) {
      logAuthStep(`Signing in anonymously (attempt ${i}/${maxRetries}, app_update: ${isAppUpdate})`);
      if (isAppUpdate && i > 1) {
        logAuthStep(`App update detected, adding ${i * 1000}ms delay before attempt ${i}`);
        await sleep(i * 1000);
      }
      try {
        const user = await signInWithTimeout();
        if (user) {
          logAuthStep(`Anonymous sign-in successful on attempt ${i}. UID: ${user.uid}`);
          return user;
        }
        logAuthStep(`Anonymous sign-in returned null user on attempt ${i}`);
      } catch (error) {
        logAuthStep(`Anonymous sign-in failed on attempt ${i}: ${errorText(error)}`);
        if (i === maxRetries) {
          const text = `Anonymous sign-in failed after ${maxRetries} attempts`;
          const lines = [
            `Error: ${errorText(error)}`,
            `App Update: ${isAppUpdate}`,
            `Max Attempts: ${maxRetries}`,
            "Platform: android",
          ];
          unawaited(reportErrorWithLog(text, new Error(text).stack ?? "", lines, "signInAnon failure"), "crash report");
        }
        if (isRetryPointless(error)) {
          logAuthStep(`Critical error detected, not retrying: ${errorText(error)}`);
          return null;
        }
        if (i < maxRetries) await sleep(i * 500);
      }
    }
    return null;
  }

  /** Returns the signed-in cloud user, or null if there is none or an error occurred. Never throws. */
  async getUID(): Promise<CloudUser | null> {
    try {
      return await platform().cloud.getCurrentUser();
    } catch (error) {
      const stack = (error instanceof Error && error.stack) || "";
      const line = `Kuvo Crash at GET UID. Error: ${errorText(error)}. Stack: ${stack}`;
      unawaited(reportErrorWithLog(error, stack, [line, "Firebase Auth User: "]), "crash report");
      return null;
    }
  }
}

export const firebaseAuth = new AuthService();
