import { makeAutoObservable, reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { BrowserRefreshSetting } from "../../../models/browser/browser_refresh_setting.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { HealingPages } from "../../../models/browser/healing_pages.ts";
import type { WebViewFull } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { hasErrorKind } from "../../../platform/platform_error.ts";
import type { HistoryDirection, HitResult, LoadPhase, WebViewEvent } from "../../../platform/web_views.ts";
import { showDialog } from "../../../providers/navigation.ts";
import { isJailRescueUrl, replaceJailRescueUrl } from "../../../providers/web_view/game_address.ts";
import { WebPageQuestions } from "../../../providers/web_view/web_page_questions.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { createPageKindCheck, type GamePageKindAndId, getGamePage } from "../../../services/game_page.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { Broadcast } from "../../../utils/broadcast.ts";
import { errorText, log } from "../../../utils/log.ts";
import { createPageScript } from "../../../utils/page_script.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { withTimeout } from "../../../utils/with_timeout.ts";
import { AttackNavigator } from "../chaining/attack_navigator.ts";
import { registerGameHandlers } from "../handlers/handler_permissions.ts";
import { clearLocalStorageExceptScriptValues, scriptValuePrefix } from "../page_scripts/gm_functions.ts";
import { EngineViewLifecycle } from "./engine_view.ts";
import { FindInPage } from "./find_in_page.ts";
import { LoginRecovery } from "./login_recovery.ts";
import { getPressedItemWithMenu } from "./long_press.ts";
import { PageNavigationPolicy } from "./navigation.ts";
import { openDevTools } from "./open_dev_tools.ts";
import { addPageHandlers } from "./page_handlers.ts";
import type { CreatePageModule, ForeignContent, PageModule, TabPage } from "./page_module.ts";
import { PageValueReader } from "./page_reader.ts";
import { parseTitlesAndHeading, readTitleAndHeadingScript } from "./page_title.ts";
import type { ObservablePageValue, PageValueSource } from "./page_value.ts";
import { TabAddressReporter } from "./tab_address_reporter.ts";

/** Maximum time to wait for a web page's response to a script. */
const maxScriptResponseMs = 500;

/**
 * Marks a new document, and returns true only once for each. After a reload of the app, open web pages still have the
 * app's scripts.
 * Returns false for a document that is still loading; the script runs again once it has loaded.
 */
const returnTrueOncePerDocumentScript = `(() => {
  if (document.readyState !== "complete") return false;
  const app = (window.__zendrakuvo ??= {});
  const isFresh = !app.isServed;
  app.isServed = true;
  return isFresh;
})()`;

/** The state of an awake tab: its view in the engine, everything around it, and the steps of each page load. */
export class WebViewFullState implements TabPage {
  readonly properties: WebViewFull;
  currentUrl = "";
  /** Number of pages that the app or the user has opened in this tab, including those that are still loading. */
  openedPageCount = 0;
  loadPhase: LoadPhase = "requested";
  foreignContent: ForeignContent | null = null;
  chatRemovalActive: boolean;
  wasChatRemovedBeforeFullScreen = false;
  isPullToRefreshEnabled: boolean;
  /** Whether the app bar's back button closes the browser. Otherwise it returns to the previous page. */
  backButtonClosesBrowser = true;
  /** Whether a web page has loaded in this tab. The tab's lock applies only from then on. */
  hasLoadedPage = false;

  readonly textSearch = new FindInPage(this);
  readonly tabOnlyActions = {
    openFindBar: (wasFullScreen: boolean) => this.textSearch.open(wasFullScreen),
    setZoomPercent: (initialScale: number) =>
      unawaited(async () => this.controller?.view.setSettings({ initialScale }), "zoom"),
    openDevTools: () => unawaited(openDevTools(this.properties.tabUid), "developer tools"),
  };
  readonly navigationPolicy = new PageNavigationPolicy(this);
  readonly loginRecovery = new LoginRecovery(this, (url) => unawaited(this._loadUrl(url, true), "game login"));
  readonly attackNavigator = new AttackNavigator(this, {
    areSplitScreenToastsOverBrowser: true,
    howToEndSeriesText: "Press and hold the play/pause button to stop the chaining mode",
    getTargetSkipSettings() {
      const { targetSkippingAll, targetSkippingFirst } = the("SettingsProvider");
      return { skipsAtStart: targetSkippingAll && targetSkippingFirst, skipsLater: targetSkippingAll };
    },
  });
  readonly historyReporter: TabAddressReporter;
  readonly questions = new WebPageQuestions();
  readonly engineViewLifecycle: EngineViewLifecycle;
  readonly #pageValueReader: PageValueReader;
  readonly #allModules: readonly PageModule[];
  readonly #reactionDisposers: readonly (() => void)[];
  /** Whether the web page has requested full screen, e.g. for a video. Independent of the app's own full screen. */
  private _isWebPageFullScreen = false;
  private _isAppMemoryUseToggledOn = false;
  private _displayedTitle = "";
  /**
   * The web page's own heading or title, by which `getGamePage` recognises the game's pages. Empty until it is known.
   */
  private _headingToIdentifyGamePage = "";
  /**
   * The address whose scroll position is restored after a reload; null: none. The user may open another page before
   * that.
   */
  #scrollRestoreUrl: string | null = null;
  /** The address that was requested last and hasn't started to load; empty if there is none. */
  #urlAwaitingLoadStart = "";
  /** Emits true when the web page is replaced, and false when the user stays on one that asked before being left. */
  readonly #hasLeftPageEvents = new Broadcast<boolean>();
  #loadWhenCreatedTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Whether the app's tools start in this web page only when the user opens its tab. The page was already open before a
   * reload of the app. With many such tabs, a phone would otherwise be busy for seconds after each reload.
   */
  #areToolsWaitingForUser = false;
  #isDisposed = false;

  constructor(properties: WebViewFull, modules: readonly CreatePageModule[], openViewId?: string) {
    this.properties = properties;
    this.historyReporter = new TabAddressReporter(properties.key);
    this.chatRemovalActive = properties.chatRemovalActive;
    if (properties.chainingPayload) this.attackNavigator.startSeriesWithoutOpeningPage(properties.chainingPayload);
    this.isPullToRefreshEnabled = the("SettingsProvider").browserRefreshMethod !== "icon";
    makeAutoObservable(
      this,
      {
        properties: false,
        controller: false,
        engineViewLifecycle: false,
        textSearch: false,
        tabOnlyActions: false,
        navigationPolicy: false,
        loginRecovery: false,
        historyReporter: false,
        questions: false,
        attackNavigator: false,
        hasLoadedPage: false,
      },
      { autoBind: true },
    );
    this.engineViewLifecycle = new EngineViewLifecycle(this);
    this.#pageValueReader = new PageValueReader(this);
    this.#allModules = modules.map((createModule) => createModule(this));
    const browser = the("WebViewProvider");
    this.#reactionDisposers = [
      reaction(
        () => browser.isBrowserOnScreen,
        (isOn) => isOn || this._forEachModule((module) => module.onBrowserHidden?.()),
      ),
      reaction(
        () => browser.currentUiMode === "fullScreen",
        (isFull) => isFull && this._forEachModule((module) => module.onFullScreenEntered?.()),
      ),
    ];
    if (openViewId === undefined) unawaited(this.engineViewLifecycle.createView(), "web view");
    else {
      this.#areToolsWaitingForUser = true;
      // Records the tab's saved address, so that it becomes the previous page if the web page has moved on.
      this.historyReporter.onLoadStop(properties.url);
      this.engineViewLifecycle.takeOverOpenView(openViewId);
      if (browser.isTabUidActive(properties.tabUid)) unawaited(this.resumeThisWebview(), "web view");
    }
  }

  /** Returns the bar buttons and panels of the modules for the current page. */
  get visibleButtonsAndPanels() {
    return this.#allModules.flatMap((module, index) => {
      if (
        module.gamePagesWithPanelAndButton &&
        !(this.currentGamePage && module.gamePagesWithPanelAndButton.includes(this.currentGamePage.kind))
      )
        return [];
      const BarButton =
        this.attackNavigator.series && !module.isButtonShownInAttackSeries ? undefined : module.BarButton;
      return [{ moduleIndex: index, BarButton, panel: module.panel }];
    });
  }

  get pageTitle(): string {
    const url = this.currentUrl || this.properties.url;
    return this.attackNavigator.getAttackTargetNameByUrl(url) ?? this._displayedTitle;
  }
  get controller() {
    return this.engineViewLifecycle.controller;
  }
  /** False once the tab has been removed, put to sleep or got a new page. */
  get isStillInUse() {
    return !this.#isDisposed;
  }
  get isVisible() {
    const browser = the("WebViewProvider");
    return browser.isBrowserOnScreen && browser.isTabUidActive(this.properties.tabUid);
  }
  get isOnGame() {
    const { gameSite } = platform().config;
    return URL.canParse(this.currentUrl) && new URL(this.currentUrl).origin === gameSite;
  }
  get currentGamePage(): GamePageKindAndId | null {
    if (this.foreignContent === "shop") return { kind: "travel", idInUrl: null };
    return getGamePage(this.currentUrl, this._headingToIdentifyGamePage);
  }

  // Creation and disposal

  connectAllHandlers(controller: WebViewController) {
    controller.onEvent = this._onEvent;
    controller.questions = this.questions;
    controller.onNavigationCancelled = () => {
      this.historyReporter.onNavigationCancelled();
      this.#hasLeftPageEvents.emitInMicrotask(false);
    };
    controller.engineRequestHandlers = this.navigationPolicy.engineRequestHandlers;
    addPageHandlers(this.properties.tabUid, controller);
    for (const { gamePageHandlers = {} } of this.#allModules) registerGameHandlers(controller, gamePageHandlers);
  }

  /**
   * Continues with a web page that was open before the app was reloaded. The page may have moved on since then, while no
   * app was connected.
   */
  private async _continueWithOpenPage(controller: WebViewController, url: string) {
    const replacedUrls = await controller.view.getReplacedUrls();
    // Ends if another page has started to load meanwhile.
    if (!this.#areToolsWaitingForUser) return;
    this.#areToolsWaitingForUser = false;
    if (url === "about:blank") {
      await this._loadUrl(this.properties.url);
      return;
    }
    this.historyReporter.setReplacedUrls(replacedUrls);
    this.currentUrl = url;
    this.loadPhase = "started";
    // Ends a text search from before the reload, whose search field no longer exists.
    controller.view.clearMatches().catch(returnUndefined);
    this._isWebPageFullScreen = (await this.runScript("document.fullscreenElement !== null")) === true;
    const hasLoaded = await this.runScript('document.readyState === "complete"');
    if (this.currentUrl !== url) return;
    // Treats a page that is still loading as if it had just started. The end of loading is reported later.
    if (!hasLoaded) {
      this._forEachModule((module) => module.onLoadStart?.(url));
      return;
    }
    await this._onLoadStop(url);
    this._forEachModule((module) => module.onAppReloaded?.());
  }

  dispose() {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.questions.withdraw("all");
    this.#hasLeftPageEvents.emitInMicrotask(true);
    this.historyReporter.discardDelayedReport();
    for (const stop of this.#reactionDisposers) stop();
    for (const module of this.#allModules) module.dispose?.();
    this.#pageValueReader.dispose();
    this.engineViewLifecycle.dispose();
  }

  // Events of the engine

  private _onEvent(event: WebViewEvent) {
    if (this.#isDisposed) return;
    if (event.is === "loadStart") this._onLoadStart(event);
    else if (event.is === "loadPhase") this._onLoadPhase(event.phase);
    else if (event.is === "replacedUrls") this.historyReporter.setReplacedUrls(event.urls);
    else if (event.is === "address") this._onAddressChanged(event.url);
    else if (event.is === "loadStop") unawaited(this._onLoadStop(event.url), "load stop");
    else if (event.is === "fetched") this.#pageValueReader.onPageContentMayHaveChanged();
    else if (event.is === "console") this._onConsole(event);
    else if (event.is === "title") unawaited(this._updateTitle(), "title");
    else if (event.is === "fullScreen") this._isWebPageFullScreen = event.isFullScreen;
    else if (event.is === "rendererGone") this.engineViewLifecycle.onRendererGone(event.didCrash);
    else if (event.is === "closeWindow") {
      setTimeout(() => {
        const browser = the("WebViewProvider");
        browser.removeTab({ position: browser.tabList.findIndex((tab) => tab.tabUid === this.properties.tabUid) });
      }, 2000);
    } else this._forEachModule((module) => module.onOtherEngineEvent?.(event));
  }

  private _forEachModule(callModule: (module: PageModule) => void | Promise<void>) {
    for (const module of this.#allModules) {
      try {
        const moduleResult = callModule(module);
        if (moduleResult) unawaited(moduleResult, "page");
      } catch (error) {
        log(`page: ${errorText(error)}`, "WEBVIEW FULL");
      }
    }
  }

  private _onLoadStart({ url, redirectedFrom }: Extract<WebViewEvent, { is: "loadStart" }>) {
    log(`Load start: ${url}`, "WEBVIEW FULL");
    this.historyReporter.onLoadStart(url);
    // Doesn't close the browser's menu here, as the user may have opened it after requesting the page.
    the("WebViewProvider").updateLastTabUse();
    unawaited(this.publishTabState(), "tab state");
    this._isWebPageFullScreen = false;
    this.currentUrl = url;
    this.loginRecovery.onLoadStart(redirectedFrom);
    this._headingToIdentifyGamePage = "";
    this.foreignContent = null;
    this.#urlAwaitingLoadStart = "";
    this.#areToolsWaitingForUser = false;
    this.#hasLeftPageEvents.emitInMicrotask(true);
    this._forEachModule((module) => module.onLoadStart?.(url));
  }

  private _onLoadPhase(phase: LoadPhase) {
    // Ignores the old document while another page is requested, and a loaded document that the web page rewrites.
    if (phase !== "documentReady" || this.loadPhase === "started") this.loadPhase = phase;
    if (phase === "documentReady") this._forEachModule((module) => module.onDocumentReady?.());
  }

  private _onAddressChanged(url: string) {
    this.currentUrl = url;
    // Some of the game's pages open within the current document.
    this.#hasLeftPageEvents.emitInMicrotask(true);
    this.historyReporter.onAddressChanged(url);
    this.#pageValueReader.onPageContentMayHaveChanged();
  }

  private async _onLoadStop(url: string) {
    log(`Load stop: ${url}`, "WEBVIEW FULL");
    const { controller } = this;
    if (!controller) return;
    this.hasLoadedPage = true;
    this.loadPhase = "ended";
    this.currentUrl = url;
    this.historyReporter.onLoadStop(url);
    this.textSearch.repeatSearchAfterPageLoad();
    try {
      this.#pageValueReader.onPageContentMayHaveChanged();
      await this._updateTitle();
      if (await this.runScript(returnTrueOncePerDocumentScript))
        this._forEachModule((module) => module.onLoadStop?.(url));
      await this._restoreScroll(controller);
    } catch (error) {
      log(`Load stop: ${errorText(error)}`, "WEBVIEW FULL");
    }
    await this.publishTabState();
  }

  private async _restoreScroll(controller: WebViewController) {
    const isSamePage = this.#scrollRestoreUrl === this.currentUrl;
    this.#scrollRestoreUrl = null;
    if (isSamePage && the("SettingsProvider").restoreScrollAfterReload) await controller.view.restoreScroll();
  }

  private async _updateTitle() {
    const { title, displayedTitle, heading } = parseTitlesAndHeading(await this.runScript(readTitleAndHeadingScript));
    if (this.#isDisposed) return;
    this._setTitleAndHeading(displayedTitle, heading);
    if (title || displayedTitle) the("WebViewProvider").reportTabPageTitle(this.properties.key, this.pageTitle);
  }

  /**
   * Whether the bar shows the app's memory use in place of the title. Always false while the button for it is hidden,
   * as the user couldn't bring the title back.
   */
  get isAppMemoryUseShown(): boolean {
    return this._isAppMemoryUseToggledOn && the("SettingsProvider").showMemoryInWebview;
  }
  toggleAppMemoryUseDisplay() {
    this._isAppMemoryUseToggledOn = !this._isAppMemoryUseToggledOn;
  }
  setBackButtonClosesBrowser(closesBrowser: boolean) {
    this.backButtonClosesBrowser = closesBrowser;
  }
  setChatRemovalActive(active: boolean) {
    this.chatRemovalActive = active;
  }
  setForeignContent(content: ForeignContent | null) {
    this.foreignContent = content;
  }

  private _setTitleAndHeading(title: string, heading: string) {
    this._displayedTitle = title;
    this._headingToIdentifyGamePage = heading;
  }

  private _onConsole({ text, level }: Extract<WebViewEvent, { is: "console" }>) {
    if (text === "" || ignoredConsoleMessagePattern.test(text)) return;
    if (text.includes("GM already defined")) {
      log("GM already present, skipping re-injection");
      return;
    }
    log(`ZENDRA KUVO CONSOLE: ${level === "error" ? "error: " : ""}${text.slice(0, 2000)}`);
    this._forEachModule((module) => module.onConsoleMessage?.(text, level === "error"));
  }

  // Loading

  /** Opens an address. With `omitHistory`, it isn't added to the tab's history. */
  loadFromExterior(omitHistory: boolean, url: string, historyDirection?: HistoryDirection) {
    this.countOpenedPage();
    if (this.engineViewLifecycle.needsTabRebuild && !this.#isDisposed)
      this.engineViewLifecycle.rebuildTab()?.loadFromExterior(omitHistory, url);
    else unawaited(this._loadUrl(url, omitHistory, historyDirection), "load");
  }

  loadUrl(url: string) {
    this.loadFromExterior(false, url);
  }

  countOpenedPage() {
    this.openedPageCount++;
  }

  async waitUntilLeft(): Promise<boolean> {
    if (this.#isDisposed) return true;
    // Ends earlier calls, because the address that was requested last replaces the others.
    this.#hasLeftPageEvents.emitInMicrotask(false);
    return new Promise((resolve) => {
      const stopListening = this.#hasLeftPageEvents.listen((hasLeft) => {
        stopListening();
        resolve(hasLeft);
      });
    });
  }

  private async _loadUrl(address: string, omitHistory = false, historyDirection?: HistoryDirection) {
    clearTimeout(this.#loadWhenCreatedTimer);
    const { controller } = this;
    if (!controller) {
      this._loadWhenCreated(address, omitHistory, historyDirection);
      return;
    }
    const url = toHttpsUnlessConfiguredAsHttp(address === "" ? this.currentUrl : address);
    if (!/^https?:/.test(url) || this.navigationPolicy.openDialogIfUserScript(url)) return;
    // Keeps the tab's saved address in the history if the user leaves it before it has started to load.
    if (!omitHistory && this.currentUrl === "") this.historyReporter.onLoadStop(this.properties.url);
    this.historyReporter.onNavigationByApp(omitHistory, this.currentUrl, url);
    // Whether another page is loading. It may have replaced the current one by the time the engine gets this request,
    // so a reload could load the wrong page.
    const isOtherPageLoading = this.#urlAwaitingLoadStart !== "" && this.#urlAwaitingLoadStart !== url;
    this.setRequestedUrl(url);
    try {
      if (url === this.currentUrl && !isOtherPageLoading) await controller.view.reload();
      else await controller.view.loadUrl(url, historyDirection);
    } catch (error) {
      // Saves the requested address in the tab if the host was restarted, as the app then reloads and opens that
      // address.
      if (hasErrorKind(error, "gone")) this.historyReporter.onLoadStop(url);
      throw error;
    }
  }

  /**
   * Loads an address that was requested before the engine has created the view. Only the last one of several is loaded.
   */
  private _loadWhenCreated(address: string, omitHistory: boolean, historyDirection?: HistoryDirection) {
    if (this.#isDisposed) {
      // Passes the address on to the tab's new page, as creating this page's view has timed out.
      the("WebViewProvider").getTabByUid(this.properties.tabUid)?.webView?.loadFromExterior(omitHistory, address);
      return;
    }
    if (this.engineViewLifecycle.browserUnavailableReason !== null || address === "" || address === this.properties.url)
      return;
    this.#loadWhenCreatedTimer = setTimeout(
      () => unawaited(this._loadUrl(address, omitHistory, historyDirection), "load"),
      100,
    );
  }

  /**
   * Stores the address that is being requested. Empty if the page can't be requested again, e.g. the response to a
   * form.
   */
  setRequestedUrl(url: string) {
    this.#urlAwaitingLoadStart = url;
  }

  /**
   * Reloads the web page. While another page is loading, that one is requested again. After bailing or busting a player
   * out, opens the jail's list, as a reload would repeat the attempt.
   */
  async reload() {
    const isOtherPageLoading = this.loadPhase === "requested" && this.#urlAwaitingLoadStart !== "";
    const url = isOtherPageLoading ? this.#urlAwaitingLoadStart : this.currentUrl;
    if (isOtherPageLoading || isJailRescueUrl(url)) await this.controller?.view.loadUrl(replaceJailRescueUrl(url));
    else await this.controller?.view.reload();
  }

  /** Reloads the web page, restores its scroll position and shows a message. A failed page is replaced by a new one. */
  async reloadFromOutside() {
    if (this.engineViewLifecycle.needsTabRebuild) {
      this.engineViewLifecycle.rebuildTab();
      return;
    }
    if (!this.controller) return;
    // Leaves out a page that is still being requested.
    if (this.loadPhase !== "requested") this.#scrollRestoreUrl = this.currentUrl;
    await this.reload();
    showBrowserToast({ text: "Reloading...", seconds: 1 });
  }

  /** Clears the web page's local storage, except values of userscripts, and opens the game's home page. */
  async clearLocalStorageAndOpenHomePage() {
    await ignoreErrorOrTimeout(
      this.runScript(createPageScript(clearLocalStorageExceptScriptValues, scriptValuePrefix)),
    );
    await this._loadUrl(`${platform().config.gameSite}/`);
  }

  watchPageValueAsObservable<A, G = undefined>(source: PageValueSource<A, G>): ObservablePageValue<A> {
    return this.#pageValueReader.watchPageValueAsObservable(source);
  }

  // Methods for the tab manager

  async runScript(source: string): Promise<unknown> {
    return this.controller?.view.evaluate(source).catch((error) => {
      log(`Script in page: ${errorText(error)}`, "WEBVIEW FULL");
    });
  }

  async runScriptForTap(source: string): Promise<unknown> {
    // During a navigation, the engine runs this only in the new document, which may be another page, such as a login.
    const body = `
      if (document.readyState === "loading") await new Promise((done) => addEventListener("DOMContentLoaded", done));
      return ${createPageKindCheck(this.currentUrl)} && ${source}`;
    return this.controller?.view.callAsyncFunction(body, {}, true).catch((error) => {
      log(`Script in page: ${errorText(error)}`, "WEBVIEW FULL");
    });
  }

  async pauseThisWebview() {
    await this.controller?.view.pause().catch(returnUndefined);
  }

  async confirmClosing(): Promise<boolean> {
    // An error means that the web page is already gone.
    const hasClosed = await this.controller?.view.tryToClosePage().catch(returnUndefined);
    return hasClosed !== false || this.#isDisposed || this._askBeforeClosing();
  }

  /** Shows the tab, and asks whether to close it although the user could lose what they have entered there. */
  private async _askBeforeClosing(): Promise<boolean> {
    const browser = the("WebViewProvider");
    const { tabUid, url } = this.properties;
    const { host = "" } = URL.parse(this.currentUrl || url) ?? {};
    const isUnexpected = !browser.isTabUidActive(tabUid);
    browser.activateTab(browser.tabList.findIndex((tab) => tab.tabUid === tabUid));
    return !!(await this.questions.ask({ kind: "beforeunload", host, isUnexpected }));
  }

  async resumeThisWebview({ publish = true } = {}) {
    const { controller } = this;
    if (!controller || this.engineViewLifecycle.needsManualReload) return;
    const [url] = await Promise.all([
      controller.view.getUrl().catch(returnUndefined),
      controller.view.resume().catch(returnUndefined),
    ]);
    // Loads the page again only if it is lost, not if it doesn't respond: that could delete what the user has typed.
    if (url === null && the("WebViewProvider").isTabUidActive(this.properties.tabUid)) {
      log("Reviving webView!");
      the("WebViewProvider").reviveUrl();
    } else if (url && this.#areToolsWaitingForUser) {
      await this._continueWithOpenPage(controller, url);
    }
    if (publish) await this.publishTabState();
  }

  /** Tells the web page's scripts in which tab they run and whether it is visible. */
  async publishTabState({ isActiveTab, isWebViewVisible }: { isActiveTab?: boolean; isWebViewVisible?: boolean } = {}) {
    const browser = the("WebViewProvider");
    const uid = this.properties.tabUid;
    const tabState = JSON.stringify({
      uid,
      isActiveTab: isActiveTab ?? browser.isTabUidActive(uid),
      isWebViewVisible: isWebViewVisible ?? browser.browserShowInForeground,
    });
    await this.runScript(`(() => {
      const app = (window.__zendrakuvo ??= {});
      const tab = (app.tab ??= {});
      const state = ${tabState};
      if (tab.uid !== state.uid) {
        try {
          Object.defineProperty(tab, "uid", { value: state.uid, enumerable: true });
        } catch {
          tab.uid = state.uid;
        }
      }
      tab.state = state;
      try {
        window.dispatchEvent(new CustomEvent("zendrakuvo:tabState", { detail: state }));
      } catch {}
    })(); 123;`);
  }

  /**
   * Returns whether the tab's full lock forbids an address. Also shows a warning or opens the address in a new tab, by
   * the user's settings.
   */
  lockedTabShouldCancelsNavigation(target: string) {
    return this.navigationPolicy.refuseIfFullyLocked(target);
  }

  async closeBrowserFromOutside() {
    const browser = the("WebViewProvider");
    browser.setCurrentUiMode("window");
    await new Promise((done) => setTimeout(done, 150));
    if (!this.#isDisposed && !browser.webViewSplitActive) browser.browserShowInForeground = false;
  }

  /** Adds the newest address to the tab's history at once. */
  flushPendingHistory() {
    this.historyReporter.sendDelayedReportNow();
  }

  /** Logs the user in again if the web page shows the game's login form. */
  async assessErrorCases() {
    await this.loginRecovery.recoverLogin();
  }

  updatePullToRefresh(method: BrowserRefreshSetting) {
    this.isPullToRefreshEnabled = method !== "icon";
  }

  openUrlDialog() {
    the("WebViewProvider").verticalMenuClose();
    showDialog("WebviewUrlDialog", { page: this });
  }

  /** Closes the search field. Returns false if it wasn't open. */
  closeFindBarIfOpen() {
    if (!this.textSearch.isSearchActive) return false;
    this.textSearch.close({ fromAppBar: !the("WebViewProvider").bottomBarStyleEnabled });
    return true;
  }

  leaveFullScreenOfWebPage() {
    if (!this._isWebPageFullScreen) return false;
    // Doesn't wait for the web page, so that the next "back" works even if the page stays in full screen.
    this._isWebPageFullScreen = false;
    unawaited(this.runScript("void document.exitFullscreen()"), "full screen");
    return true;
  }

  /** Opens the menu for a link or image after a long press. */
  onLongPress(hit: HitResult) {
    const pressedItem = getPressedItemWithMenu(hit, this.currentUrl);
    if (pressedItem) showDialog("LongPressCard", { page: this, ...pressedItem });
  }

  // Methods for a series of attacks

  /** The current target and all later ones; null in an ordinary tab. */
  get chainingPayload(): ChainingPayload | null {
    return this.attackNavigator.seriesFromCurrentTarget;
  }
  /** Starts a series of attacks in this tab. */
  convertToChainingBrowser(payload: ChainingPayload) {
    this.attackNavigator.startSeriesWithoutOpeningPage(payload);
    this.attackNavigator.skipUnavailableTargetsAtSeriesStart();
  }
  /** Ends the series of attacks. The tab stays open. */
  async cancelChainingBrowser() {
    this.attackNavigator.endSeriesAndRefreshTargets();
    await this._updateTitle();
  }
  nextChainAttack() {
    this.attackNavigator.openNextTarget();
  }
  openHealingPage(page: HealingPages) {
    this.attackNavigator.openHealingPage(page);
  }
  /** Shows or hides the panel with the chain's timer. */
  openCloseChainWidgetFromOutside() {
    this.attackNavigator.toggleChainPanel();
  }
}

const returnUndefined = () => undefined;

/** Resolves to null after an error, or if the web page doesn't respond in time, e.g. because its scripts are stuck. */
const ignoreErrorOrTimeout = <T>(response: Promise<T>) =>
  withTimeout(response, maxScriptResponseMs, new Error("The page doesn't answer")).catch(() => null);

/** Frequent console messages of web pages that are of no use to the user. */
const ignoredConsoleMessagePattern =
  /Refused to connect to |Blocked a frame with origin|has been blocked by CORS policy|SecurityError: Failed to register a ServiceWorker|Error with Permissions-Policy header|srcset|Missed ID for Quote saving|@firebase\/analytics: Failed to fetch this Firebase/;
