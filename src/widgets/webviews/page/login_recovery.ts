import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { hasNativeLogin } from "../../../providers/native_login/native_login_check.ts";
import { clock } from "../../../utils/clock.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";

/** What a page of the game shows about the login. */
interface LoginFormState {
  isLoginRefused: boolean;
  hasLoginForm: boolean;
  /** Whether the user has typed something into the login form. */
  hasTypedText: boolean;
}

/** Matches the user's money and the chat, which the game shows only to logged-in players. */
const loggedInSelector =
  "#user-money, [data-currency-money], .user-information .money, #chatRoot *, [class*='chat-app-container_'] *";

const readLoginFormStateScript = `(() => {
  if (!document.body) return null;
  const hasLoginForm = document.querySelector("[class*='logInWrap_']") !== null;
  // Ignores the page's texts if the user is logged in, as players can write the same error texts, e.g. in the chat.
  const isLoggedIn = !hasLoginForm && document.querySelector(${JSON.stringify(loggedInSelector)}) !== null;
  const text = isLoggedIn ? "" : document.body.innerHTML;
  const fields = [...document.querySelectorAll("[class*='logInWrap_'] :is([type=text], [type=email], [type=password])")];
  return {
    isLoginRefused: text.includes("Email address or password incorrect") || text.includes("multiple failures from your IP address"),
    hasLoginForm,
    hasTypedText: fields.some(({ value }) => value !== ""),
  };
})()`;

const replaceableToastSubject = "game login";
const wrongLoginToastMessage =
  "Authentication error detected!\n\nIf you have inserted your username and password combination in Zendra Kuvo's settings section, please verify that they are correct!";
const temporaryErrorToastMessage =
  "Temporary authentication issue (timeout or server error). Please retry in a moment.";
const loginFailedToastMessage =
  "Browser error while authenticating: please log in again or verify your user / pass combination in the Settings section!";

/**
 * Logs the user in again when the game's website shows its login form, then returns to the page that they wanted. There
 * is one attempt; if the form is shown again, the user has to log in.
 */
export class LoginRecovery {
  private readonly _page: TabPage;
  /** Whether an automatic login was tried. Reset when a page of the game shows no login form. */
  private _hasTriedLogin = false;
  /** Closes the message about the last login attempt. */
  private _closeToast = () => {};

  constructor(page: TabPage) {
    this._page = page;
  }

  async recoverLogin() {
    const loginState = await this._readLoginFormState();
    if (!loginState) return;
    const auth = the("NativeAuthProvider");
    await auth.whenLoaded;
    // Whether the user has asked for a new login in the settings. The login waits during an attack, which has a time
    // limit.
    const isNewLoginRequested = auth.lastAuthRedirect === 0 && !this._page.currentUrl.includes("sid=attack");
    if (isNewLoginRequested || !loginState.hasLoginForm) this._hasTriedLogin = false;
    if (!loginState.hasLoginForm) this._closeToast();
    if (loginState.isLoginRefused && !isNewLoginRequested)
      showBrowserToast({
        text: wrongLoginToastMessage,
        color: toastPalette.red,
        seconds: 6,
        subject: replaceableToastSubject,
      });
    else if (isNewLoginRequested || (loginState.hasLoginForm && auth.tryAutomaticLogins)) await this._logInOnce();
  }

  /**
   * Reads the login state from the web page. Returns null if the page has no content yet, and undefined if it isn't on
   * the game's website or if no login is stored.
   */
  private async _readLoginFormState(): Promise<LoginFormState | null | undefined> {
    if (!hasNativeLogin() || !this._page.isOnGame) return undefined;
    return (await this._page.runScript(readLoginFormStateScript)) as LoginFormState | null;
  }

  private async _logInOnce() {
    if (this._hasTriedLogin) return;
    this._hasTriedLogin = true;
    const auth = the("NativeAuthProvider");
    auth.lastAuthRedirect = clock.now();
    const text = "Trying to log back into Zendra\n\nPlease wait...!";
    this._closeToast = showBrowserToast({
      text,
      color: toastPalette.blue,
      seconds: 4,
      subject: replaceableToastSubject,
    });
    const loginReply = await auth.requestZendraRecurrentInitData();
    if (loginReply.success) {
      // Reads the login state again, as the user may have opened another page or started to log in by hand.
      const currentState = await this._readLoginFormState();
      const encodedReturnUrl = encodeURIComponent(this._page.currentUrl);
      // Leaves the address out of the tab's history, as it contains a login token.
      if (currentState && !currentState.hasTypedText)
        this._page.loadFromExterior(true, `${loginReply.authUrl}${encodedReturnUrl}`);
      // Allows another attempt if another page is loading, as that may show the login form, too.
      else if (!currentState) this._hasTriedLogin = false;
    } else if (loginReply.retryable) {
      // Allows another attempt on the next page, as the login wasn't refused.
      this._hasTriedLogin = false;
      const retryAction = { text: "Retry", run: () => unawaited(this._logInOnce(), "game login") };
      showBrowserToast({
        text: temporaryErrorToastMessage,
        color: toastPalette.orange,
        seconds: 8,
        subject: replaceableToastSubject,
        action: retryAction,
      });
    } else
      showBrowserToast({
        text: loginFailedToastMessage,
        color: toastPalette.red,
        seconds: 4,
        subject: replaceableToastSubject,
      });
  }
}

/**
 * Checks the login when the user sees a loaded page. Hidden tabs with a login form don't log in, so there is only one
 * login at a time.
 */
export function loginRecoveryModule(page: TabPage): PageModule {
  const stopReaction = reaction(
    () => page.isVisible && page.loadedPageFraction === 1 && hasNativeLogin(),
    (isDue) => isDue && unawaited(() => page.assessErrorCases?.(), "game login"),
  );
  return { dispose: stopReaction };
}
