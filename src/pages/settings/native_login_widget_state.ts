import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { LoginRefusal } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { logOutOfGameSite } from "../../providers/web_view/login_session.ts";
import { gameUrl } from "../../services/open_link.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const offlineError = "Please check your Internet connection and try again!";
const loginError = "There was an error with the authentication, please try again!";
const googleLoginError =
  "Error authenticating with Google, please try again!\n\nAlternatively, you can use your standard Zendra username and password.";

/** State of the form for the login to the game's website. */
export class NativeLoginWidgetState {
  isExpanded = false;
  email = "";
  password = "";
  /** Error messages below the two fields; "" if valid. */
  emailError = "";
  passwordError = "";
  runningLogin: "password" | "google" | null = null;
  /** Removes the toast of the last attempt. */
  private _closeToast = () => {};
  private readonly _isSamePlayer = createSamePlayerCheck();

  constructor() {
    makeAutoObservable<this, "_closeToast" | "_isSamePlayer">(
      this,
      { _closeToast: false, _isSamePlayer: false },
      { autoBind: true },
    );
  }

  toggleExpanded() {
    this.isExpanded = !this.isExpanded;
  }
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
    if (this.emailError || this.passwordError || this.runningLogin) return;
    this._setRunningLogin("password");
    try {
      const auth = the("NativeAuthProvider");
      // Allows the next page of the game to log in automatically without delay.
      auth.lastAuthRedirect = 0;
      const refusal = await auth.requestZendraFirstStandardLoginAuth(email, password);
      if (refusal) return await this._handleRejection(refusal, email);
      this.setPassword("");
      this.setEmail("");
    } catch (error) {
      logError(error);
      const isOnline = await platform()
        .reachability.isOnline()
        .catch(() => true);
      this._showMessage(isOnline ? loginError : offlineError);
    } finally {
      this._setRunningLogin(null);
    }
  }

  private async _handleRejection({ refusal, captchaRequired }: LoginRefusal, email: string) {
    if (captchaRequired) {
      this._showMessage("Too many failed attempts, please complete the captcha, then try again");
      unawaited(this._solveCaptcha(email), "captcha");
    } else if (refusal === null) {
      this._showMessage(loginError);
    } else if (refusal === "Password check is failed") {
      const text = "Wrong password, please try again!";
      runInAction(() => {
        this.passwordError = text;
      });
      this._showMessage(text);
    } else {
      this._showMessage(refusal || "Login error, please try again!");
      await the("NativeUserProvider").eraseUserPreferences();
    }
  }

  private async _solveCaptcha(email: string) {
    const url = gameUrl(`mobileCaptcha.php?email=${encodeURIComponent(email.toLowerCase())}`);
    const solved = await the("Navigation").openDialog("WebPageDialog", { url, title: "Captcha", untilSuccess: true });
    if (solved) await this.logIn();
  }

  async logInWithGoogle() {
    if (this.runningLogin) return;
    this._setRunningLogin("google");
    try {
      const refusal = await the("NativeAuthProvider").requestZendraFirstGoogleLoginAuth();
      if (refusal) this._showMessage(googleLoginError);
    } catch (error) {
      logError(error);
      this._showMessage(googleLoginError);
    } finally {
      this._setRunningLogin(null);
    }
  }

  /** Makes the browser log in again on the game's next page. */
  resync() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    this._showMessage("The browser logs in again with the next page of Zendra that you open", toastColors.green);
  }

  async logOut() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    await Promise.all([the("NativeUserProvider").eraseUserPreferences(), logOutOfGameSite()]);
  }

  private _showMessage(text: string, color: number = toastColors.red) {
    // Doesn't show messages about a previous player's login.
    if (this._isSamePlayer()) this._closeToast = showToast({ text, color, seconds: 4 });
  }

  private _setRunningLogin(running: typeof this.runningLogin) {
    if (running) this._closeToast();
    this.runningLogin = running;
  }
}

function logError(error: unknown) {
  log(`Login to the game's website: ${errorText(error)}`);
  logErrorToCrashlytics("Login to the game's website", error);
}
