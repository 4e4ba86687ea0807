import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { hasNativeLogin } from "../../../providers/native_login/native_login_check.ts";
import { clock } from "../../../utils/clock.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

/** What the game says about the player's login. */
interface Seen {
  refused: boolean;
  form: boolean;
  /** The player logs in by hand. */
  typed: boolean;
}

/** The player's money and the chat: nobody else has them on a page. */
const ofWhoIsIn =
  "#user-money, [data-currency-money], .user-information .money, #chatRoot *, [class*='chat-app-container_'] *";

const readScript = `(() => {
  if (!document.body) return null;
  const form = document.querySelector("[class*='logInWrap_']") !== null;
  // There the game refuses nobody: somebody has written it.
  const isIn = !form && document.querySelector(${JSON.stringify(ofWhoIsIn)}) !== null;
  const text = isIn ? "" : document.body.innerHTML;
  const fields = [...document.querySelectorAll("[class*='logInWrap_'] :is([type=text], [type=email], [type=password])")];
  return {
    refused: text.includes("Email address or password incorrect") || text.includes("multiple failures from your IP address"),
    form,
    typed: fields.some(({ value }) => value !== ""),
  };
})()`;

const about = "game login";
const wrongLogin =
  "Authentication error detected!\n\nIf you have inserted your username and password combination in Zendra Kuvo's settings section, please verify that they are correct!";
const laterPerhaps = "Temporary authentication issue (timeout or server error). Please retry in a moment.";
const notAtAll =
  "Browser error while authenticating: please log in again or verify your user / pass combination in the Settings section!";

/**
 * Logs in again where the game lost the player's login, and shows what they wanted. It tries once; what then still shows
 * the login form is the player's to decide on.
 */
export class LoginErrors {
  private readonly _page: ToolPage;
  /** Until a page of the game shows the player logged in. */
  private _hasTried = false;
  /** Takes back what was said of an attempt that is over. */
  private _unsay = () => {};

  constructor(page: ToolPage) {
    this._page = page;
  }

  async assess() {
    const seen = await this._look();
    if (!seen) return;
    const auth = the("NativeAuthProvider");
    await auth.loaded;
    // The player asked for a new login, which an attack has no time for.
    const isWanted = auth.lastAuthRedirect === 0 && !this._page.currentUrl.includes("sid=attack");
    if (isWanted || !seen.form) this._hasTried = false;
    if (!seen.form) this._unsay();
    if (seen.refused && !isWanted) showBrowserToast({ text: wrongLogin, color: toastColors.red, seconds: 6, about });
    else if (isWanted || (seen.form && auth.tryAutomaticLogins)) await this._logIn();
  }

  /** Only the game itself may ask for its login. */
  private async _look(): Promise<Seen | null | undefined> {
    if (!hasNativeLogin() || !this._page.isOnGame) return undefined;
    return (await this._page.runScript(readScript)) as Seen | null;
  }

  private async _logIn() {
    if (this._hasTried) return;
    this._hasTried = true;
    const auth = the("NativeAuthProvider");
    auth.lastAuthRedirect = clock.now();
    const text = "Trying to log back into Zendra\n\nPlease wait...!";
    this._unsay = showBrowserToast({ text, color: toastColors.blue, seconds: 4, about });
    const reply = await auth.requestZendraRecurrentInitData();
    if (reply.success) {
      // Meanwhile the player may have gone elsewhere, or begun to log in by hand.
      const seen = await this._look();
      const wanted = encodeURIComponent(this._page.currentUrl);
      // It logs in whoever has it: it never comes into the tab's saved history.
      if (seen && !seen.typed) this._page.loadFromExterior(true, `${reply.authUrl}${wanted}`);
      // Where they are going now the form may show, too.
      else if (!seen) this._hasTried = false;
    } else if (reply.retryable) {
      // The game has refused nothing: the next page tries it, too.
      this._hasTried = false;
      const action = { text: "Retry", run: () => unawaited(this._logIn(), "game login") };
      showBrowserToast({ text: laterPerhaps, color: toastColors.orange, seconds: 8, about, action });
    } else showBrowserToast({ text: notAtAll, color: toastColors.red, seconds: 4, about });
  }
}

/**
 * Of all tabs that show the login form only the one that the player looks at logs in, also once they have set that up. A
 * page that was there before the app's own has no load to wait for.
 */
export function loginModule(page: ToolPage): PageModule {
  const stop = reaction(
    () => page.isSeen && page.progress === 1 && hasNativeLogin(),
    (isDue) => isDue && unawaited(() => page.assessErrorCases?.(), "game login"),
  );
  return { dispose: stop };
}
