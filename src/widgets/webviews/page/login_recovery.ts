import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import { hasNativeLogin } from "../../../providers/native_login/native_login_check.ts";
import { isAutoLoginUrl } from "../../../providers/web_view/game_address.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { clock } from "../../../utils/clock.ts";
import { createPageScript } from "../../../utils/page_script.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";
import { isDocumentReady } from "./script_module.ts";

/** A page of any browser that can log in automatically. */
type PageWithLogin = Pick<TabPage, "currentUrl" | "isOnGame" | "isVisible" | "openedPageCount" | "runScript">;

/** What a page of the game shows about the login. */
interface LoginState {
  isLoginRefused: boolean;
  hasLoginForm: boolean;
  isLoggedIn: boolean;
  /** Whether the user has typed something into the login form. */
  hasTypedText: boolean;
}

/** Matches the user's money and the chat, which the game shows only to logged-in players. */
const loggedInSelector =
  "#user-money, [data-currency-money], .user-information .money, #chatRoot *, [class*='chat-app-container_'] *";

/** Runs in the game's web pages. Returns null if the page has no content yet. */
function readLoginState(loggedInSelector: string): LoginState | null {
  if (!document.body) return null;
  const loginFormSelector = "[class*='logInWrap_']";
  const page = window as unknown as { __zendrakuvo?: { loginTyping?: { hasTyped: boolean } } };
  page.__zendrakuvo ??= {};
  const app = page.__zendrakuvo;
  if (!app.loginTyping) {
    const loginTyping = { hasTyped: false };
    app.loginTyping = loginTyping;
    // Recognises the user by their input events, as the website may fill in the e-mail itself.
    document.addEventListener(
      "input",
      ({ isTrusted, target }) => {
        if (isTrusted && (target as Element).closest(loginFormSelector)) loginTyping.hasTyped = true;
      },
      { capture: true },
    );
  }
  const hasLoginForm = document.querySelector(loginFormSelector) !== null;
  // Ignores the page's texts if the user is logged in, as players can write the same error texts, e.g. in the chat.
  const isLoggedIn = !hasLoginForm && document.querySelector(loggedInSelector) !== null;
  const text = isLoggedIn ? "" : document.body.innerHTML;
  const password = document.querySelector<HTMLInputElement>(`${loginFormSelector} [type=password]`);
  return {
    isLoginRefused:
      text.includes("Email address or password incorrect") || text.includes("multiple failures from your IP address"),
    hasLoginForm,
    isLoggedIn,
    // Checks the password, too, as the user may have typed it before this script ran for the first time.
    hasTypedText: app.loginTyping.hasTyped || !!password?.value,
  };
}

/** Time for a loaded page to show whether the user is logged in. Its scripts may draw that late. */
const maxLoginStateWaitMs = 10_000;
const loginStateReadIntervalMs = 300;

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
  private readonly _page: PageWithLogin;
  private readonly _openLoginUrl: (url: string) => void;
  /** The address from which the website has redirected the browser to the current page. Empty: none, or unknown. */
  private _urlBeforeRedirect = "";
  /** The page's `openedPageCount` when the login address was requested; null once a new document is loading. */
  private _openedPageCountAtLogin: number | null = null;
  /** Whether an automatic login was tried. Reset when a page of the game shows no login form. */
  private _hasTriedLogin = false;
  /** Number of the newest check. An older one that still waits for the web page then ends. */
  private _lastCheckNumber = 0;
  /** Closes the message about the last login attempt. */
  private _closeToast = () => {};

  /** `openLoginUrl`: opens an address that contains a login token, so it mustn't get into a tab's history. */
  constructor(page: PageWithLogin, openLoginUrl: (url: string) => void) {
    this._page = page;
    this._openLoginUrl = openLoginUrl;
  }

  /** Called when a new document starts loading. */
  onLoadStart(redirectedFrom = "") {
    const { _openedPageCountAtLogin: countAtLogin } = this;
    // Allows another attempt if another page was opened during the login, as that may have cancelled it.
    if (countAtLogin !== null && countAtLogin !== this._page.openedPageCount) this._hasTriedLogin = false;
    this._openedPageCountAtLogin = null;
    // Keeps the previous address during an automatic login, which returns to that address.
    if (!isAutoLoginUrl(redirectedFrom)) this._urlBeforeRedirect = redirectedFrom;
  }

  async recoverLogin() {
    const loginState = await this._waitForLoginState();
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
   * Reads the login state until the web page shows whether the user is logged in, or until the time is over. Returns
   * undefined if the user leaves the tab or another page loads meanwhile, as both lead to a new check.
   */
  private async _waitForLoginState(): Promise<LoginState | null | undefined> {
    const checkNumber = ++this._lastCheckNumber;
    const startedAt = performance.now();
    while (true) {
      const state = await this._readLoginState();
      if (checkNumber !== this._lastCheckNumber || !this._page.isVisible) return undefined;
      const isKnown = state === undefined || state?.hasLoginForm || state?.isLoggedIn || state?.isLoginRefused;
      if (isKnown || performance.now() - startedAt > maxLoginStateWaitMs) return state;
      await new Promise((done) => setTimeout(done, loginStateReadIntervalMs));
    }
  }

  /**
   * Reads the login state from the web page. Returns null if the page has no content yet, and undefined if it isn't on
   * the game's website or if no login is stored.
   */
  private async _readLoginState(): Promise<LoginState | null | undefined> {
    if (!hasNativeLogin() || !this._page.isOnGame) return undefined;
    return (await this._page.runScript(createPageScript(readLoginState, loggedInSelector))) as LoginState | null;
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
      const currentState = await this._readLoginState();
      const requestedUrl = (currentState?.hasLoginForm && this._urlBeforeRedirect) || this._page.currentUrl;
      // Opens the home page in place of the login page, and after a logout, whose address would log the user out again.
      const returnUrl = /log(in|out)/i.test(requestedUrl) ? getGameUrl("") : requestedUrl;
      // Allows another attempt if another page is loading, as that may show the login form, too.
      if (!currentState) this._hasTriedLogin = false;
      else if (!currentState.hasTypedText) {
        this._openedPageCountAtLogin = this._page.openedPageCount;
        this._openLoginUrl(`${loginReply.authUrl}${encodeURIComponent(returnUrl)}`);
      }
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
 * Checks the login when the user sees a page, as soon as its document exists and again after the load, which a slow
 * picture or advertisement may delay. Hidden tabs with a login form don't log in, so there is only one login at a time.
 */
export function loginRecoveryModule(page: Pick<TabPage, "isVisible" | "loadPhase" | "assessErrorCases">): PageModule {
  const stopReaction = reaction(
    () => (page.isVisible && hasNativeLogin() ? page.loadPhase : null),
    (phase) => phase && isDocumentReady(phase) && unawaited(() => page.assessErrorCases(), "game login"),
  );
  return { dispose: stopReaction };
}
