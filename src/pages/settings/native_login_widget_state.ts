import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { LoginRefusal } from "../../platform/game_login.ts";
import { platform } from "../../platform/platform.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { endSession } from "../../providers/web_view/session_cookie.ts";
import { gameUrl } from "../../services/open_link.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const offline = "Please check your Internet connection and try again!";
const failed = "There was an error with the authentication, please try again!";
const googleFailed =
  "Error authenticating with Google, please try again!\n\nAlternatively, you can use your standard Zendra username and password.";

/** How the player sets up their login to the game's website. */
export class NativeLoginWidgetState {
  expanded = false;
  email = "";
  password = "";
  /** What is wrong with the fields. */
  emailProblem = "";
  passwordProblem = "";
  running: "password" | "google" | null = null;
  /** Takes back what was said of the last attempt. */
  private _unsay = () => {};
  private readonly _isSame = samePlayer();

  constructor() {
    makeAutoObservable<this, "_unsay" | "_isSame">(this, { _unsay: false, _isSame: false }, { autoBind: true });
  }

  toggle() {
    this.expanded = !this.expanded;
  }
  setEmail(text: string) {
    this.email = text;
    this.emailProblem = "";
  }
  setPassword(text: string) {
    this.password = text;
    this.passwordProblem = "";
  }

  async logIn() {
    const email = this.email.trim();
    const password = this.password.trim();
    this.emailProblem =
      email === ""
        ? "Cannot be empty!"
        : /@/.test(email) && /\./.test(email)
          ? ""
          : "Please enter a valid email address!";
    this.passwordProblem = password === "" ? "Cannot be empty!" : "";
    if (this.emailProblem || this.passwordProblem || this.running) return;
    this._run("password");
    try {
      const auth = the("NativeAuthProvider");
      // The next page of the game uses it.
      auth.lastAuthRedirect = 0;
      const refusal = await auth.requestZendraFirstStandardLoginAuth(email, password);
      if (refusal) return await this._refused(refusal, email);
      this.setPassword("");
      this.setEmail("");
    } catch (error) {
      report(error);
      const isOnline = await platform()
        .reachability.isOnline()
        .catch(() => true);
      this._tell(isOnline ? failed : offline);
    } finally {
      this._run(null);
    }
  }

  private async _refused({ refusal, captchaRequired }: LoginRefusal, email: string) {
    if (captchaRequired) {
      this._tell("Too many failed attempts, please complete the captcha, then try again");
      unawaited(this._solveCaptcha(email), "captcha");
    } else if (refusal === null) {
      this._tell(failed);
    } else if (refusal === "Password check is failed") {
      const text = "Wrong password, please try again!";
      runInAction(() => {
        this.passwordProblem = text;
      });
      this._tell(text);
    } else {
      this._tell(refusal || "Login error, please try again!");
      await the("NativeUserProvider").eraseUserPreferences();
    }
  }

  private async _solveCaptcha(email: string) {
    const url = gameUrl(`mobileCaptcha.php?email=${encodeURIComponent(email.toLowerCase())}`);
    const solved = await the("Navigation").ask("WebPageDialog", { url, title: "Captcha", untilSuccess: true });
    if (solved) await this.logIn();
  }

  async logInWithGoogle() {
    if (this.running) return;
    this._run("google");
    try {
      const refusal = await the("NativeAuthProvider").requestZendraFirstGoogleLoginAuth();
      if (refusal) this._tell(googleFailed);
    } catch (error) {
      report(error);
      this._tell(googleFailed);
    } finally {
      this._run(null);
    }
  }

  /** The next page of the game logs in anew. */
  resync() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    this._tell("The browser logs in again with the next page of Zendra that you open", toastColors.green);
  }

  async logOut() {
    the("NativeAuthProvider").lastAuthRedirect = 0;
    await Promise.all([the("NativeUserProvider").eraseUserPreferences(), endSession()]);
  }

  private _tell(text: string, color: number = toastColors.red) {
    // The next player logs in by themselves.
    if (this._isSame()) this._unsay = showToast({ text, color, seconds: 4 });
  }

  private _run(running: typeof this.running) {
    if (running) this._unsay();
    this.running = running;
  }
}

function report(error: unknown) {
  log(`Login to the game's website: ${errorText(error)}`);
  logErrorToCrashlytics("Login to the game's website", error);
}
