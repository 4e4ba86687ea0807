import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import type { WebPageInAnyBrowser } from "../../models/browser/web_view_page.ts";
import { platform } from "../../platform/platform.ts";
import type { LoadPhase, WebViewEvent } from "../../platform/web_views.ts";
import { hideChatsScript, showChatsScript } from "../../providers/web_view/chat_scripts.ts";
import { type GamePageKindAndId, getGamePage } from "../../services/game_page.ts";
import { getAttackUrl } from "../../services/open_link.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ProfileCheckState } from "../../widgets/profile_check/profile_check_state.ts";
import { AttackNavigator, type NavigablePage } from "../../widgets/webviews/chaining/attack_navigator.ts";
import { WebPageOutsideTabsState } from "../../widgets/webviews/dialogs/web_page_state.ts";
import { LoginRecovery, loginRecoveryModule } from "../../widgets/webviews/page/login_recovery.ts";
import { parseTitlesAndHeading } from "../../widgets/webviews/page/page_title.ts";
import { chatHighlightModule } from "../../widgets/webviews/tools/every_page/chat_highlight.ts";

/**
 * State of the panic browser, a separate browser for attacks that save a chain. Targets that can't be attacked are
 * always skipped.
 */
export class PanicBrowserState implements WebPageInAnyBrowser, NavigablePage {
  readonly webPageState: WebPageOutsideTabsState;
  readonly attackNavigator = new AttackNavigator(this, {
    areSplitScreenToastsOverBrowser: false,
    getTargetSkipSettings: () => ({ skipsAtStart: true, skipsLater: true }),
  });
  /** Whether the app bar's back button closes the browser. Otherwise it returns to the previous page. */
  backButtonClosesBrowser = true;
  readonly profileCheck: ProfileCheckState;
  private _webPageTitle = "";
  readonly #chatHighlightModule = chatHighlightModule(this);
  readonly #loginRecovery = new LoginRecovery(this, (url) => this.webPageState.loadUrlWithoutCounting(url));
  readonly #loginRecoveryModule;

  constructor(series: ChainingPayload) {
    this.webPageState = new WebPageOutsideTabsState(getAttackUrl(series.attackIdList[0]!), {
      onEvent: (event) => this._onEvent(event),
    });
    makeAutoObservable(this, { webPageState: false, attackNavigator: false, profileCheck: false }, { autoBind: true });
    this.profileCheck = new ProfileCheckState(this);
    this.#loginRecoveryModule = loginRecoveryModule(this);
    this.attackNavigator.startSeriesWithoutOpeningPage({ ...series, skipUpdateAfterAttacks: true });
    this.attackNavigator.skipUnavailableTargetsAtSeriesStart();
  }

  dispose() {
    this.attackNavigator.endSeriesAndRefreshTargets();
    this.profileCheck.dispose();
    this.#chatHighlightModule.dispose?.();
    this.#loginRecoveryModule.dispose?.();
    this.webPageState.dispose();
  }

  get currentUrl(): string {
    return this.webPageState.currentUrl;
  }
  get openedPageCount(): number {
    return this.webPageState.openedPageCount;
  }
  get loadPhase(): LoadPhase {
    return this.webPageState.loadPhase;
  }
  get pageTitle(): string {
    return this.attackNavigator.visibleTargetName ?? this._webPageTitle;
  }
  get isOnGame(): boolean {
    return URL.canParse(this.currentUrl) && new URL(this.currentUrl).origin === platform().config.gameSite;
  }
  /** Whether the browser is still open. The automatic login stops when the user closes it. */
  get isVisible(): boolean {
    return !this.webPageState.controller.isDisposed;
  }
  /** Which of the game's pages is open, with the id of its player or faction; null if the app has no tools for it. */
  get currentGamePage(): GamePageKindAndId | null {
    return getGamePage(this.currentUrl, this._webPageTitle);
  }
  /** Whether the chat is hidden, by the same setting as in new browser tabs. */
  get isChatHidden(): boolean {
    const { chatRemovalEnabledGlobal, chatRemovalActiveGlobal } = the("WebViewProvider");
    return chatRemovalEnabledGlobal && chatRemovalActiveGlobal;
  }

  loadUrl(url: string) {
    this.webPageState.loadUrl(url);
  }
  setBackButtonClosesBrowser(closesBrowser: boolean) {
    this.backButtonClosesBrowser = closesBrowser;
  }
  runScript(source: string): Promise<unknown> {
    return this.webPageState.controller.view.evaluate(source);
  }

  toggleChat() {
    const hidesChat = !this.isChatHidden;
    the("WebViewProvider").chatRemovalActiveGlobal = hidesChat;
    unawaited(this.runScript(hidesChat ? hideChatsScript : showChatsScript), "chat");
  }
  reload() {
    this.webPageState.reload();
    showToast({ text: "Reloading...", seconds: 1 });
  }

  /** Returns to the attack page if the user has left it to heal; otherwise goes back in the browser's history. */
  returnToAttackOrGoBack() {
    // Makes the next tap on the button close the browser, in case the step back fails.
    this.setBackButtonClosesBrowser(true);
    if (!this.attackNavigator.returnToAttackIfHealing()) unawaited(this._goBackOrForwardWithToast("Back"), "back");
  }
  goForward() {
    unawaited(this._goBackOrForwardWithToast("Forward"), "forward");
  }
  private async _goBackOrForwardWithToast(direction: "Back" | "Forward") {
    const hasNavigated = await this.webPageState[`go${direction}`]();
    showToast({ text: hasNavigated ? direction : `Can't go ${direction.toLowerCase()}!`, seconds: 1 });
  }

  /** Logs the user in again if the web page shows the game's login form. */
  assessErrorCases(): Promise<void> {
    return this.#loginRecovery.recoverLogin();
  }

  private _onEvent(event: WebViewEvent) {
    if (event.is === "loadStart") this.#loginRecovery.onLoadStart(event.redirectedFrom);
    if (event.is === "title") this._webPageTitle = parseTitlesAndHeading({ documentTitle: event.title }).displayedTitle;
    if (event.is === "loadStart") this.profileCheck.refreshProfileUnlessRecent();
    const isLoadEvent = event.is === "loadStart" || event.is === "loadPhase" || event.is === "loadStop";
    if (isLoadEvent && this.isChatHidden) unawaited(this.runScript(hideChatsScript), "chat");
    if (event.is === "loadStop") unawaited(() => this.#chatHighlightModule.onLoadStop?.(event.url), "chat");
  }
}
