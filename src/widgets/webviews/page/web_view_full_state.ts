import { makeAutoObservable, reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { BrowserRefreshSetting } from "../../../models/browser/browser_refresh_setting.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { HealingPages } from "../../../models/browser/healing_pages.ts";
import type { WebViewFull } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { isFailure } from "../../../platform/platform_error.ts";
import type { HitResult, WebViewEvent } from "../../../platform/web_views.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { gamePageOf } from "../../../services/game_page.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { inTime } from "../../../utils/in_time.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { AttackWalk } from "../chaining/attack_walk.ts";
import { registerGameHandlers } from "../handlers/page_rights.ts";
import { EngineView } from "./engine_view.ts";
import { FindInPage } from "./find_in_page.ts";
import { LoginErrors } from "./login_errors.ts";
import { heldThing } from "./long_press.ts";
import { PageNavigation } from "./navigation.ts";
import { openDevTools } from "./open_dev_tools.ts";
import { addPageHandlers } from "./page_handlers.ts";
import type { MakePageModule, PageModule, ToolPage } from "./page_module.ts";
import type { Answer, Question } from "./page_question.ts";
import { PageReader } from "./page_reader.ts";
import { pageTitleOf, readTitleScript } from "./page_title.ts";
import { Visits } from "./visits.ts";

const answerMs = 500;
/** The progress of a page that hasn't answered yet. */
const onItsWay = 0.1;

/**
 * True once in each document: when the app was loaded anew, its pages still have all that it put into them. One that
 * still loads took the place of the one that was meant, and is asked once it is there.
 */
const isFreshScript = `(() => {
  if (document.readyState !== "complete") return false;
  const app = (window.__zendrakuvo ??= {});
  const isFresh = !app.isServed;
  app.isServed = true;
  return isFresh;
})()`;

type Private = "_reader" | "_modules" | "_stops" | "_scroll" | "_scrollRestoreAt" | "_awaited" | "_early" | "_disposed";

/** The live page of one tab: its web view, what the player sees around it, and all that happens while pages load. */
export class WebViewFullState implements ToolPage {
  readonly widget: WebViewFull;
  currentUrl = "";
  /** 0 to 1. */
  progress = 0;
  chatRemovalActive: boolean;
  chatRemovalWhileFullScreen = false;
  pullToRefresh: boolean;
  /** False: the bar's first button leads back to the page before. */
  backButtonClosesBrowser = true;
  /** At least one page has loaded; a tab's lock holds only from then on. */
  firstLoadStopped = false;

  readonly find = new FindInPage(this);
  readonly tabTools = {
    find: (wasFullScreen: boolean) => this.find.open(wasFullScreen),
    setInitialScale: (initialScale: number) =>
      unawaited(async () => this.controller?.view.setSettings({ initialScale }), "zoom"),
    openDevTools: () => unawaited(openDevTools(this.widget.tabUid), "developer tools"),
  };
  readonly navigation = new PageNavigation(this);
  readonly logins = new LoginErrors(this);
  readonly walk = new AttackWalk(this, {
    ofBrowser: true,
    howToEnd: "Press and hold the play/pause button to stop the chaining mode",
    skips() {
      const { targetSkippingAll, targetSkippingFirst } = the("SettingsProvider");
      return { first: targetSkippingAll && targetSkippingFirst, later: targetSkippingAll };
    },
  });
  readonly visits: Visits;
  readonly engine: EngineView;
  private readonly _reader: PageReader;
  private readonly _modules: readonly PageModule[];
  private readonly _stops: readonly (() => void)[];
  private _showsMemory = false;
  private _title = "";
  /** The document's own, as soon as it has one. */
  private _heading = "";
  private _scroll = { x: 0, y: 0 };
  /** The address that was reloaded: the player may be elsewhere before it is there again. */
  private _scrollRestoreAt: string | null = null;
  /** What the page last set out for and hasn't reached; empty: not known. */
  private _awaited = "";
  private _early: ReturnType<typeof setTimeout> | undefined;
  private _disposed = false;

  constructor(widget: WebViewFull, modules: readonly MakePageModule[], takeOver?: Promise<string | undefined>) {
    this.widget = widget;
    this.visits = new Visits(widget.key);
    this.chatRemovalActive = widget.chatRemovalActive;
    if (widget.chainingPayload) this.walk.start(widget.chainingPayload);
    this.pullToRefresh = the("SettingsProvider").browserRefreshMethod !== "icon";
    makeAutoObservable<WebViewFullState, Private>(
      this,
      {
        widget: false,
        controller: false,
        engine: false,
        find: false,
        tabTools: false,
        navigation: false,
        logins: false,
        visits: false,
        walk: false,
        firstLoadStopped: false,
        _reader: false,
        _modules: false,
        _stops: false,
        _scroll: false,
        _scrollRestoreAt: false,
        _awaited: false,
        _early: false,
        _disposed: false,
      },
      { autoBind: true },
    );
    this.engine = new EngineView(this);
    this._reader = new PageReader(this);
    this._modules = modules.map((make) => make(this));
    const browser = the("WebViewProvider");
    this._stops = [
      reaction(
        () => browser.isOnScreen,
        (isOn) => isOn || this._each((module) => module.onBrowserClosed?.()),
      ),
      reaction(
        () => browser.currentUiMode === "fullScreen",
        (isFull) => isFull && this._each((module) => module.onFullScreen?.()),
      ),
    ];
    unawaited(this.engine.start(takeOver), "web view");
  }

  /** What the modules show on the page at hand, each with its place among all. */
  get tools() {
    return this._modules.flatMap((module, place) => {
      if (module.on && !(this.game && module.on.includes(this.game.name))) return [];
      const Icon = this.walk.series && !module.inSeries ? undefined : module.Icon;
      return [{ place, Icon, panel: module.panel }];
    });
  }

  get pageTitle(): string {
    return this.walk.title ?? this._title;
  }
  get controller() {
    return this.engine.controller;
  }
  get isMounted() {
    return !this._disposed;
  }
  get isSeen() {
    const browser = the("WebViewProvider");
    return browser.isOnScreen && browser.isTabUidActive(this.widget.tabUid);
  }
  get isOnGame() {
    const { gameSite } = platform().config;
    return URL.canParse(this.currentUrl) && new URL(this.currentUrl).origin === gameSite;
  }
  get game() {
    return gamePageOf(this.currentUrl, this._heading);
  }

  // Coming and going

  listenTo(controller: WebViewController) {
    controller.onEvent = this._onEvent;
    controller.answers = this.navigation.answers;
    addPageHandlers(this.widget.tabUid, controller);
    for (const { handlers = {} } of this._modules) registerGameHandlers(controller, handlers);
  }

  /** The page goes on where it is: it may have got there while no page of the app could see it. */
  async takeUp(controller: WebViewController) {
    const url = await controller.view.url();
    if (url === null || url === "about:blank") {
      await this._loadUrl(this.widget.url);
      return;
    }
    // What the tab remembers is one step back then.
    this.visits.completed(this.widget.url);
    this.currentUrl = url;
    // The field that a search was typed into is gone.
    controller.view.clearMatches().catch(ignored);
    // One that still loads tells when it has.
    const isThere = await this.runScript('document.readyState === "complete"');
    if (!isThere || this.currentUrl !== url) return;
    await this._onLoadStop(url);
    this._each((module) => module.onTakeUp?.());
  }

  dispose() {
    if (this._disposed) return;
    this._disposed = true;
    this.visits.dispose();
    for (const stop of this._stops) stop();
    for (const module of this._modules) module.dispose?.();
    this._reader.dispose();
    this.engine.dispose();
  }

  // Events of the engine

  private _onEvent(event: WebViewEvent) {
    if (this._disposed) return;
    if (event.is === "loadStart") this._onLoadStart(event.url);
    else if (event.is === "progress") this._onProgress(event.percent);
    else if (event.is === "address") this._onAddress(event.url);
    else if (event.is === "loadStop") unawaited(this._onLoadStop(event.url), "load stop");
    else if (event.is === "fetched") this._reader.look();
    else if (event.is === "console") this._onConsole(event);
    else if (event.is === "title") unawaited(this._readTitle(), "title");
    else if (event.is === "rendererGone") this.engine.onRendererGone(event.didCrash);
    else if (event.is === "closeWindow") {
      setTimeout(() => {
        const browser = the("WebViewProvider");
        browser.removeTab({ position: browser.tabList.findIndex((tab) => tab.tabUid === this.widget.tabUid) });
      }, 2000);
    } else this._each((module) => module.onEvent?.(event));
  }

  private _each(moment: (module: PageModule) => void | Promise<void>) {
    for (const module of this._modules) {
      try {
        const work = moment(module);
        if (work) unawaited(work, "page");
      } catch (error) {
        log(`page: ${errorText(error)}`, "WEBVIEW FULL");
      }
    }
  }

  private _onLoadStart(url: string) {
    log(`Load start: ${url}`, "WEBVIEW FULL");
    this.visits.loaded(url);
    // It leaves an open menu alone: the player may have opened that since they asked for the page.
    the("WebViewProvider").updateLastTabUse();
    unawaited(this.publishTabState(), "tab state");
    this.progress = 0;
    this.currentUrl = url;
    this._heading = "";
    this._awaited = "";
    this._each((module) => module.onLoadStart?.(url));
  }

  private _onProgress(percent: number) {
    // The bar never runs back, except when the page sets out for another one: the player's tap shows before that answers.
    const next = percent / 100;
    if (next >= this.progress || next <= onItsWay || this.progress <= onItsWay) this.progress = next;
    this._each((module) => module.onProgress?.(percent));
  }

  private _onAddress(url: string) {
    this.currentUrl = url;
    this.visits.changed(url);
    this._reader.look();
  }

  private async _onLoadStop(url: string) {
    log(`Load stop: ${url}`, "WEBVIEW FULL");
    const { controller } = this;
    if (!controller) return;
    this.firstLoadStopped = true;
    this.progress = 1;
    this.currentUrl = url;
    this.visits.completed(url);
    this.find.pageLoaded();
    try {
      this._reader.look();
      await this._readTitle();
      if (await this.runScript(isFreshScript)) this._each((module) => module.onLoadStop?.(url));
      await this._restoreScroll(controller);
    } catch (error) {
      log(`Load stop: ${errorText(error)}`, "WEBVIEW FULL");
    }
    await this.publishTabState();
  }

  private async _restoreScroll(controller: WebViewController) {
    const isSamePage = this._scrollRestoreAt === this.currentUrl;
    this._scrollRestoreAt = null;
    if (isSamePage && the("SettingsProvider").restoreScrollAfterReload)
      await controller.view.scrollTo(this._scroll.x, this._scroll.y);
  }

  private async _readTitle() {
    const { title, shown, heading } = pageTitleOf(await this.runScript(readTitleScript));
    if (this._disposed) return;
    this._setTitle(shown, heading);
    if (title || shown) the("WebViewProvider").reportTabPageTitle(this.widget.key, this.pageTitle);
  }

  /** The bar shows the app's memory in place of the title. Without the button for that nothing would bring it back. */
  get memoryShown(): boolean {
    return this._showsMemory && the("SettingsProvider").showMemoryInWebview;
  }
  toggleMemory() {
    this._showsMemory = !this._showsMemory;
  }
  setBackButton(closesBrowser: boolean) {
    this.backButtonClosesBrowser = closesBrowser;
  }
  setChatRemoval(active: boolean) {
    this.chatRemovalActive = active;
  }

  private _setTitle(title: string, heading: string) {
    this._title = title;
    this._heading = heading;
  }

  private _onConsole({ text, level }: Extract<WebViewEvent, { is: "console" }>) {
    if (text === "" || noise.test(text)) return;
    if (text.includes("GM already defined")) {
      log("GM already present, skipping re-injection");
      return;
    }
    log(`ZENDRA KUVO CONSOLE: ${level === "error" ? "error: " : ""}${text.slice(0, 2000)}`);
    this._each((module) => module.onConsole?.(text, level === "error"));
  }

  // Loading

  loadFromExterior(omitHistory: boolean, url: string) {
    if (this.engine.isStuck && !this._disposed) this.engine.renew()?.loadFromExterior(omitHistory, url);
    else unawaited(this._loadUrl(url, omitHistory), "load");
  }

  load(url: string) {
    this.loadFromExterior(false, url);
  }

  private async _loadUrl(address: string, isStep = false) {
    clearTimeout(this._early);
    const { controller } = this;
    if (!controller) {
      this._loadWhenCreated(address, isStep);
      return;
    }
    const url = secureAddress(address === "" ? this.currentUrl : address);
    if (!/^https?:/.test(url) || this.navigation.isUserScript(url)) return;
    this.visits.sent(isStep, this.currentUrl, url);
    // Another one that is on its way may be there by the time that the engine hears of this.
    const isLeaving = this._awaited !== "" && this._awaited !== url;
    this.setsOutFor(url);
    try {
      if (url === this.currentUrl && !isLeaving) await controller.view.reload();
      else await controller.view.load(url);
    } catch (error) {
      // The host was started anew, and so is the app: the tab then begins where the player wanted to go.
      if (isFailure(error, "gone")) this.visits.completed(url);
      throw error;
    }
  }

  /** An address that comes while the engine still makes the view is not lost. Of several the last one counts. */
  private _loadWhenCreated(address: string, isStep: boolean) {
    if (this._disposed) {
      // The engine took too long, and the tab has another page by now.
      the("WebViewProvider").getTabByUid(this.widget.tabUid)?.webView?.loadFromExterior(isStep, address);
      return;
    }
    if (this.engine.missing !== null || address === "" || address === this.widget.url) return;
    this._early = setTimeout(() => unawaited(this._loadUrl(address, isStep), "load"), 100);
  }

  get destination(): string {
    return (this.progress <= onItsWay && this._awaited) || this.currentUrl;
  }
  /** What is asked for now may take long; "" can't be asked for once more, as a form's answer. */
  setsOutFor(url: string) {
    this._awaited = url;
  }

  /** Whoever is tired of waiting for a page wants that one, not the one before. */
  async reload() {
    const isOnItsWay = this.progress <= onItsWay && this._awaited !== "";
    if (isOnItsWay) await this.controller?.view.load(this._awaited);
    else await this.controller?.view.reload();
  }

  async reloadFromOutside() {
    if (this.engine.isStuck) {
      this.engine.renew();
      return;
    }
    const { controller } = this;
    if (!controller) return;
    // While another page is on its way nothing answers, and it may never come: that is why the player reloads.
    if (this.progress > onItsWay) {
      const scroll = await unlessHung(controller.view.scroll());
      if (scroll) this._scroll = scroll;
      this._scrollRestoreAt = scroll && this.currentUrl;
    }
    await this.reload();
    showBrowserToast({ text: "Reloading...", seconds: 1 });
  }

  async startOver() {
    await unlessHung(this.runScript('localStorage.clear(); console.log("Cleared cache and local storage!"); 123;'));
    await this._loadUrl(`${platform().config.gameSite}/`);
  }

  ask<A, G = undefined>(question: Question<A, G>): Answer<A> {
    return this._reader.ask(question);
  }

  // What the tab manager asks

  async runScript(source: string): Promise<unknown> {
    return this.controller?.view.evaluate(source).catch((error) => {
      log(`Script in page: ${errorText(error)}`, "WEBVIEW FULL");
    });
  }

  async pauseThisWebview() {
    await this.controller?.view.pause().catch(ignored);
  }

  async resumeThisWebview({ publish = true } = {}) {
    const { controller } = this;
    if (!controller || this.engine.isBroken) return;
    await controller.view.resume().catch(ignored);
    // Without an answer the page may be well, with something half written in it.
    const url = await controller.view.url().catch(ignored);
    if (url === null && the("WebViewProvider").isTabUidActive(this.widget.tabUid)) {
      log("Reviving webView!");
      the("WebViewProvider").reviveUrl();
    }
    if (publish) await this.publishTabState();
  }

  /** Tells the page's scripts which tab they are in and whether the player sees it. */
  async publishTabState({ isActiveTab, isWebViewVisible }: { isActiveTab?: boolean; isWebViewVisible?: boolean } = {}) {
    const browser = the("WebViewProvider");
    const uid = this.widget.tabUid;
    const state = JSON.stringify({
      uid,
      isActiveTab: isActiveTab ?? browser.isTabUidActive(uid),
      isWebViewVisible: isWebViewVisible ?? browser.browserShowInForeground,
    });
    await this.runScript(`(() => {
      const app = (window.__zendrakuvo ??= {});
      const tab = (app.tab ??= {});
      const state = ${state};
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

  lockedTabShouldCancelsNavigation(target: string) {
    return this.navigation.isLockedAgainst(target);
  }

  async closeBrowserFromOutside() {
    const browser = the("WebViewProvider");
    browser.setCurrentUiMode("window");
    await new Promise((done) => setTimeout(done, 150));
    if (!this._disposed && !browser.webViewSplitActive) browser.browserShowInForeground = false;
  }

  tellVisits() {
    this.visits.tell();
  }

  async assessErrorCases() {
    await this.logins.assess();
  }

  updatePullToRefresh(method: BrowserRefreshSetting) {
    this.pullToRefresh = method !== "icon";
  }

  openUrlDialog() {
    the("WebViewProvider").verticalMenuClose();
    unawaited(the("Navigation").ask("WebviewUrlDialog", { page: this }), "url dialog");
  }

  closeFind() {
    if (!this.find.active) return false;
    this.find.close({ fromAppBar: !the("WebViewProvider").bottomBarStyleEnabled });
    return true;
  }

  /** A finger rested on a link or an image. */
  held(hit: HitResult) {
    const thing = heldThing(hit, this.currentUrl);
    if (thing) unawaited(the("Navigation").ask("LongPressCard", { page: this, ...thing }), "long press");
  }

  // A series of attacks

  get chainingPayload(): ChainingPayload | null {
    return this.walk.rest;
  }
  convertToChainingBrowser(payload: ChainingPayload) {
    this.walk.start(payload);
    this.walk.begin();
  }
  async cancelChainingBrowser() {
    this.walk.end();
    await this._readTitle();
  }
  nextChainAttack() {
    this.walk.next();
  }
  openHealingPage(page: HealingPages) {
    this.walk.openHealingPage(page);
  }
  openCloseChainWidgetFromOutside() {
    this.walk.toggleChain();
  }
}

const ignored = () => undefined;

/** A page that hangs never answers, and the player wants it gone. */
const unlessHung = <T>(answer: Promise<T>) =>
  inTime(answer, answerMs, new Error("The page doesn't answer")).catch(() => null);

/** What pages write into their console all the time and says nothing. */
const noise =
  /Refused to connect to |Blocked a frame with origin|has been blocked by CORS policy|SecurityError: Failed to register a ServiceWorker|Error with Permissions-Policy header|srcset|Missed ID for Quote saving|@firebase\/analytics: Failed to fetch this Firebase/;
