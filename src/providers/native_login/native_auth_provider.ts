import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { LoginRefusal, StoredLoginSummary } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { defaultAccountSettings } from "../../services/prefs_table.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import { createSettingsHolderClass, createStoredField } from "../settings_holder.ts";

/** The result of requesting an address that logs the browser in to the game. */
export interface LoginAddressResult {
  success: boolean;
  /** Cause of a failure, for the log. */
  message: string;
  /** Whether the game gave no proper response, so that the login may still be valid. */
  retryable: boolean;
  statusCode: number | null;
  /** Address that logs the browser in. The encoded address of the page to open has to be appended. */
  authUrl: string;
}

const automaticLoginSettingFields = {
  /** Time of the last automatic login, in epoch milliseconds. After 0, the next page of the game logs in again. */
  lastAuthRedirect: createStoredField("kuvo_lastAuthRedirect"),
  /** Whether the browser logs the user in again when the game shows its login form. */
  tryAutomaticLogins: createStoredField("kuvo_tryAutomaticLogins"),
};

const isTransientError = (error: unknown) =>
  error instanceof PlatformError && ["timeout", "network", "gone", "cancelled"].includes(error.kind);

/** Logs the user in to the game's website. */
export class NativeAuthProvider extends createSettingsHolderClass(automaticLoginSettingFields) {
  /** Number of refused logins in a row. */
  authErrorCount = 0;
  readonly whenLoaded = this._load();

  /**
   * Logs in with email and password. Returns null after a success, or the game's refusal. Rejects without a response.
   */
  requestZendraFirstStandardLoginAuth(email: string, password: string) {
    return this._logInPlayerThroughHost((playerId) =>
      platform().gameLogin.logInWithPassword(playerId, email, password),
    );
  }

  requestZendraFirstGoogleLoginAuth() {
    return this._logInPlayerThroughHost((playerId) => platform().gameLogin.logInWithGoogle(playerId));
  }

  private async _logInPlayerThroughHost(
    logIn: (playerId: number) => Promise<StoredLoginSummary | LoginRefusal>,
  ): Promise<LoginRefusal | null> {
    const isSamePlayer = createSamePlayerCheck();
    const loginResult = await logIn(the("UserController").playerId);
    // Ignores the response if the user has changed, even a refusal: the new player may have a login of their own.
    if (!isSamePlayer()) throw new PlatformError("cancelled", "The player has changed");
    if ("refusalMessage" in loginResult) return loginResult;
    the("NativeUserProvider").applyStoredLogin(loginResult);
    this.authErrorCount = 0;
    return null;
  }

  /** Requests an address that logs the browser in to the game again, with the user's stored login. */
  async requestZendraRecurrentInitData(): Promise<LoginAddressResult> {
    const failure = { success: false, message: "", retryable: false, statusCode: null, authUrl: "" };
    try {
      const authUrl = await platform().gameLogin.createLoginUrlPrefix(the("UserController").playerId);
      // Loads the login data again, which the host has updated after success and refusal alike.
      unawaited(the("NativeUserProvider").loadPreferences(), "game login");
      if (authUrl === null) return failure;
      keepOutOfLogs(authUrl);
      return { ...failure, success: true, authUrl };
    } catch (error) {
      const { kind, code } = error instanceof PlatformError ? error : { kind: "other", code: undefined };
      log(`The game's login can't be renewed: ${errorText(error)}`);
      logErrorToCrashlytics("The game's login can't be renewed", error);
      return {
        ...failure,
        message: kind,
        retryable: isTransientError(error),
        statusCode: typeof code === "number" ? code : null,
      };
    }
  }

  /** Resets the settings in memory after another player has signed in. The stored ones have already been deleted. */
  resetPlayerSettingsInMemory() {
    this._resetFieldsInMemory(defaultAccountSettings);
    this.authErrorCount = 0;
  }
}
