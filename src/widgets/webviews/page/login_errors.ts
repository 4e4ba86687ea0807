import { the } from "../../../config/registry.ts";
import { hasNativeLogin } from "../../../providers/web_view/native_login_check.ts";
import { clock } from "../../../utils/clock.ts";
import { keepOutOfLogs } from "../../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

const tellEveryMs = 5000;
const settledAfterMs = 4000;

/** What the game says about the player's login. */
interface Seen {
  refused: boolean;
  tooMany: boolean;
  form: boolean;
}

const readScript = `(() => {
  const text = document.body.innerHTML;
  return {
    refused: text.includes("Email address or password incorrect") || text.includes("multiple failures from your IP address"),
    tooMany: text.includes("failures from your IP address"),
    form: document.querySelector("[class*='logInWrap_']") !== null,
  };
})()`;

const wrongLogin =
  "Authentication error detected!\n\nIf you have inserted your username and password combination in Zendra Kuvo's settings section, please verify that they are correct!";
const laterPerhaps = "Temporary authentication issue (timeout or server error). Please retry in a moment.";
const notAtAll =
  "Browser error while authenticating: please log in again or verify your user / pass combination in the Settings section!";

/** Tells why the game refused the login that the app knows, and logs in again where the game lost it. */
export class LoginErrors {
  private readonly _page: ToolPage;
  private _lastAttemptMs = 0;

  constructor(page: ToolPage) {
    this._page = page;
  }

  async assess() {
    const seen = await this._look();
    if (seen?.refused) showBrowserToast({ text: wrongLogin, color: toastColors.red, seconds: 6 });
    else if (seen?.form && the("NativeAuthProvider").tryAutomaticLogins) await this._logIn();
  }

  /** Only the game itself may ask for its login. */
  private async _look(): Promise<Seen | undefined> {
    if (!hasNativeLogin() || !this._page.isOnGame) return undefined;
    return (await this._page.runScript(readScript)) as Seen | undefined;
  }

  /** Each attempt in a row waits a second longer, over all tabs. */
  private async _logIn() {
    const browser = the("WebViewProvider");
    if (browser.browserShowInForeground && clock.since(this._lastAttemptMs) >= tellEveryMs) {
      showBrowserToast({
        text: "Trying to log back into Zendra\n\nPlease wait...!",
        color: toastColors.blue,
        seconds: 4,
      });
    }
    this._lastAttemptMs = clock.now();
    browser.autoLoginAttempts++;
    await new Promise((done) => setTimeout(done, browser.autoLoginAttempts * 1000));
    const seen = await this._look();
    if (!seen?.form || seen.tooMany) return;

    const request = { playerId: the("UserController").playerId, sToken: the("NativeUserProvider").playerSToken };
    const reply = await the("NativeAuthProvider").requestZendraRecurrentInitData(request);
    if (!reply.success) {
      if (reply.retryable) showBrowserToast({ text: laterPerhaps, color: toastColors.orange, seconds: 4 });
      else showBrowserToast({ text: notAtAll, color: toastColors.red, seconds: 4 });
      return;
    }
    keepOutOfLogs(reply.authUrl);
    // It logs in whoever has it: it never comes into the tab's saved history.
    this._page.loadFromExterior(true, reply.authUrl);
    setTimeout(() => {
      browser.autoLoginAttempts = 0;
    }, settledAfterMs);
  }
}

export const loginModule = (page: ToolPage): PageModule => ({ onLoadStop: () => page.assessErrorCases?.() });
