import type { CloudUser } from "../../platform/cloud.ts";
import { reportWithLines } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";

const note = (text: string) => log(`🔒 FirebaseAuth: ${text}`, "AUTH CHECKS");
const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
const attemptMs = 15_000;

/** Trying again at once would only make these worse. */
const isCritical = (error: unknown) =>
  /network-request-failed|too-many-requests/.test(errorText(error)) || isFailure(error, "notConfigured");

const signInWithinLimit = (): Promise<CloudUser | null> =>
  inTime(platform().cloud.signInAnonymously(), attemptMs, new Error("No answer within 15 s"));

/** The player's anonymous cloud user, whose id names the document that all server-side alerts depend on. */
export class AuthService {
  /** Signs in, with some patience after an update of the app. Null: it didn't work; it never throws. */
  async signInAnon({ isAppUpdate = false, maxRetries = 3 } = {}): Promise<CloudUser | null> {
    for (let i = 1; i <= maxRetries; i++) {
      note(`Signing in anonymously (attempt ${i}/${maxRetries}, app_update: ${isAppUpdate})`);
      if (isAppUpdate && i > 1) {
        note(`App update detected, adding ${i * 1000}ms delay before attempt ${i}`);
        await wait(i * 1000);
      }
      try {
        const user = await signInWithinLimit();
        if (user) {
          note(`Anonymous sign-in successful on attempt ${i}. UID: ${user.uid}`);
          return user;
        }
        note(`Anonymous sign-in returned null user on attempt ${i}`);
      } catch (error) {
        note(`Anonymous sign-in failed on attempt ${i}: ${errorText(error)}`);
        if (i === maxRetries) {
          const text = `Anonymous sign-in failed after ${maxRetries} attempts`;
          const lines = [
            `Error: ${errorText(error)}`,
            `App Update: ${isAppUpdate}`,
            `Max Attempts: ${maxRetries}`,
            "Platform: android",
          ];
          unawaited(reportWithLines(text, new Error(text).stack ?? "", lines, "signInAnon failure"), "crash report");
        }
        if (isCritical(error)) {
          note(`Critical error detected, not retrying: ${errorText(error)}`);
          return null;
        }
        if (i < maxRetries) await wait(i * 500);
      }
    }
    return null;
  }

  /** The user that is signed in, or null. It never throws. */
  async getUID(): Promise<CloudUser | null> {
    try {
      return await platform().cloud.currentUser();
    } catch (error) {
      const stack = (error instanceof Error && error.stack) || "";
      const line = `Kuvo Crash at GET UID. Error: ${errorText(error)}. Stack: ${stack}`;
      unawaited(reportWithLines(error, stack, [line, "Firebase Auth User: "]), "crash report");
      return null;
    }
  }
}

export const firebaseAuth = new AuthService();
