import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { KnownLogin, LoginRefusal } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ofThePlayer } from "../../services/prefs_table.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { samePlayer } from "../same_player.ts";
import { holderOf, row } from "../settings_holder.ts";

/** What came of asking for an address that logs the browser in. */
export interface Renewal {
  success: boolean;
  /** What went wrong, for the log. */
  message: string;
  /** The game didn't really answer: the login may be as good as ever. */
  retryable: boolean;
  statusCode: number | null;
  /** The encoded address of the page to open belongs behind it. */
  authUrl: string;
}

const rows = {
  /** Milliseconds since the epoch; 0: the next page of the game logs in anew. */
  lastAuthRedirect: row("kuvo_lastAuthRedirect"),
  /** The browser logs the player in again when the game shows its login form. */
  tryAutomaticLogins: row("kuvo_tryAutomaticLogins"),
};

const isTransient = (error: unknown) =>
  error instanceof PlatformError && ["timeout", "network", "gone", "cancelled"].includes(error.kind);

/** Logs the current player in to the game's website. */
export class NativeAuthProvider extends holderOf(rows) {
  /** Refusals in a row. */
  authErrorCount = 0;
  readonly loaded = this._load();

  /** Rejects where the game didn't answer: that is no refusal. */
  requestZendraFirstStandardLoginAuth(email: string, password: string) {
    return this._logIn((playerId) => platform().gameLogin.logIn(playerId, email, password));
  }

  requestZendraFirstGoogleLoginAuth() {
    return this._logIn((playerId) => platform().gameLogin.logInWithGoogle(playerId));
  }

  private async _logIn(ask: (playerId: number) => Promise<KnownLogin | LoginRefusal>): Promise<LoginRefusal | null> {
    const isSame = samePlayer();
    const reply = await ask(the("UserController").playerId);
    // Also of a refusal: by then the next one may have a login of their own, which it says nothing of.
    if (!isSame()) throw new PlatformError("cancelled", "The player has changed");
    if ("refusal" in reply) return reply;
    the("NativeUserProvider").take(reply);
    this.authErrorCount = 0;
    return null;
  }

  async requestZendraRecurrentInitData(): Promise<Renewal> {
    const none = { success: false, message: "", retryable: false, statusCode: null, authUrl: "" };
    try {
      const authUrl = await platform().gameLogin.renew(the("UserController").playerId);
      // Either way the settings say so from now on.
      unawaited(the("NativeUserProvider").loadPreferences(), "game login");
      if (authUrl === null) return none;
      keepOutOfLogs(authUrl);
      return { ...none, success: true, authUrl };
    } catch (error) {
      const { kind, code } = error instanceof PlatformError ? error : { kind: "other", code: undefined };
      log(`The game's login can't be renewed: ${errorText(error)}`);
      logErrorToCrashlytics("The game's login can't be renewed", error);
      return {
        ...none,
        message: kind,
        retryable: isTransient(error),
        statusCode: typeof code === "number" ? code : null,
      };
    }
  }

  /** Another player is there: what was stored of the former one is gone. */
  forgetPlayer() {
    this._reset(ofThePlayer);
    this.authErrorCount = 0;
  }
}
