/*
 * Holds what the login card shows and runs its login attempts. An attempt checks the fields, takes
 * the shared running marker, asks NativeAuthProvider and then either clears the form or turns the
 * refusal or error into a message. A demanded captcha leads through a dialog back into a new
 * attempt. Messages pass through one method that drops them once another player is signed in.
 */
import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { LoginRefusal } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { logOutOfGameSite } from "../../providers/web_view/login_session.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const offlineMessage = "Please check your Internet connection and try again!";
const loginErrorMessage = "There was an error with the authentication, please try again!";
const googleLoginErrorMessage =
  "Error authenticating with Google, please try again!\n\nAlternatively, you can use your standard Zendra username and password.";

/** State of the form for the login to the game's website. */
export class NativeLoginWidgetState {
  isExpanded = false;
  email = "";
  password = "";
  /** Error messages below the two fields; "" if valid. */
  emailError = "";
  passwordError = "";
  /**
   * Also the lock against parallel attempts: both login methods return early unless it is null.
   */
  runningLoginMethod: "password" | "google" | null = null;
  /** Removes the toast of the last attempt. */
  #closeToast = () => {};
  /**
   * Created with the state and not per attempt, so a state should not be reused for another
   * player.
   */
  readonly #isPlayerUnchanged = createSamePlayerCheck();

  constructor() {
    // Binding lets the view pass methods such as toggleExpanded directly as handlers. The two #
    // fields are out of MobX's reach and stay unobserved.
    makeAutoObservable(this, {}, { autoBind: true });
  }

  toggleExpanded() {
    this.isExpanded = !this.isExpanded;
  }
  /**
   * Typing removes the old error, which would otherwise describe text that is gone.
   */
  setEmail(text: string) {
    this.email = text;
    this.emailError = "";
  }
  setPassword(text: string) {
    this.password = text;
    this.passwordError = "";
  }

  async logIn() {
    const email = this.email.trim();
    const password = this.password.trim();
    this.emailError =
      email === ""
        ? "Cannot be empty!"
        : /@/.test(email) && /\./.test(email)
          ? ""
          : "Please enter a valid email address!";
    this.passwordError = password === "" ? "Cannot be empty!" : "";
    // Both errors are set before this line, so one submit can mark both fields.
    if (this.emailError || this.passwordError || this.runningLoginMethod) return;
    this._setRunningLoginMethod("password");
    try {
      const authProvider = the("NativeAuthProvider");
      // Allows the next page of the game to log in automatically without delay.
      authProvider.lastAuthRedirect = 0;
      const loginRefusal = await authProvider.requestZendraFirstStandardLoginAuth(email, password);
      // The await keeps the handling inside the try, so its errors are logged as well and the
      // marker is released after it.
      if (loginRefusal) return await this._handleLoginRefusal(loginRefusal, email);
      // Reached after success only; a refused or failed attempt keeps the typed login for a retry.
      this.setPassword("");
      this.setEmail("");
    } catch (error) {
      logLoginError(error);
      // If the reachability check itself fails, the game counts as reachable and the general
      // message is shown.
      const isOnline = await platform()
        .gameReachability.isGameReachable()
        .catch(() => true);
      this._showToastIfPlayerUnchanged(isOnline ? loginErrorMessage : offlineMessage);
    } finally {
      this._setRunningLoginMethod(null);
    }
  }

  private async _handleLoginRefusal({ refusalMessage, captchaRequired }: LoginRefusal, email: string) {
    if (captchaRequired) {
      this._showToastIfPlayerUnchanged("Too many failed attempts, please complete the captcha, then try again");
      // Not awaited on purpose: the retry calls logIn, which would return at once while this
      // attempt still holds the running marker.
      unawaited(this._showCaptchaThenRetryLogin(email), "captcha");
    } else if (refusalMessage === null) {
      // Null means a refusal without a text, while an empty text is handled in the last branch.
      this._showToastIfPlayerUnchanged(loginErrorMessage);
    } else if (refusalMessage === "Password check is failed") {
      const text = "Wrong password, please try again!";
      runInAction(() => {
        this.passwordError = text;
      });
      this._showToastIfPlayerUnchanged(text);
    } else {
      this._showToastIfPlayerUnchanged(refusalMessage || "Login error, please try again!");
      // Other refusals also erase the stored login; a wrong password, a captcha or a missing text
      // leaves it alone.
      await the("NativeUserProvider").eraseUserPreferences();
    }
  }

  /** Opens the game's captcha for the user, and logs in again once it is solved. */
  private async _showCaptchaThenRetryLogin(email: string) {
    const url = getGameUrl(`mobileCaptcha.php?email=${encodeURIComponent(email.toLowerCase())}`);
    const isCaptchaSolved = await the("Navigation").openDialog("WebPageDialog", {
      url,
      title: "Captcha",
      closesOnSuccess: true,
    });
    // The retry reads the fields again, so they must not be cleared before. If the dialog ends
    // without success, nothing more happens.
    if (isCaptchaSolved) await this.logIn();
  }

  async logInWithGoogle() {
    if (this.runningLoginMethod) return;
    this._setRunningLoginMethod("google");
    try {
      const loginRefusal = await the("NativeAuthProvider").requestZendraFirstGoogleLoginAuth();
      // The refusal's own text isn't shown, because the message here points to the password login
      // as the alternative.
      if (loginRefusal) this._showToastIfPlayerUnchanged(googleLoginErrorMessage);
    } catch (error) {
      logLoginError(error);
      this._showToastIfPlayerUnchanged(googleLoginErrorMessage);
    } finally {
      this._setRunningLoginMethod(null);
    }
  }

  /** Makes the browser log in again on the game's next page. */
  repeatLoginOnNextPage() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    this._showToastIfPlayerUnchanged(
      "The browser logs in again with the next page of Zendra that you open",
      toastPalette.green,
    );
  }

  async logOut() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    // Both run at the same time; if one fails, logOut fails too, but the other isn't stopped.
    await Promise.all([the("NativeUserProvider").eraseUserPreferences(), logOutOfGameSite()]);
  }

  private _showToastIfPlayerUnchanged(text: string, color: number = toastPalette.red) {
    // Doesn't show messages about a previous player's login.
    if (this.#isPlayerUnchanged()) this.#closeToast = showToast({ text, color, seconds: 4 });
  }

  private _setRunningLoginMethod(loginMethod: typeof this.runningLoginMethod) {
    // Done at the start only: the call with null follows the failure's toast and would remove it
    // immediately.
    if (loginMethod) this.#closeToast();
    this.runningLoginMethod = loginMethod;
  }
}

/**
 * The login methods don't pass the error on, so these two records keep the cause that the toast
 * leaves out.
 */
function logLoginError(error: unknown) {
  log(`Login to the game's website: ${errorText(error)}`);
  logErrorToCrashlytics("Login to the game's website", error);
}
