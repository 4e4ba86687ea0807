import { randomBytes } from "node:crypto";
import { setTimeout } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { NewViewOptions, PageScript } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { forwardBridgeCalls } from "./bridge.ts";
import { Chromium } from "./chromium.ts";
import { forwardConsole } from "./console.ts";
import { CookieBackup } from "./cookies.ts";
import { FileTransfers } from "./file_transfers.ts";
import { initialViewport } from "./launcher.ts";
import { NewWindows } from "./new_windows.ts";
import { createViewGoneError, needsOtherProgram, type Page } from "./page.ts";
import type { BridgeGlobalNames } from "./page_script_sources.ts";
import { PageSettingsApplier } from "./page_settings.ts";
import { FilteringProxy } from "./proxy.ts";
import { createPlainHttpCheck, RequestInterceptor, toHttpsUnlessConfiguredAsHttp } from "./requests.ts";
import { View, type ViewEngine } from "./view.ts";

/**
 * If the engine exits within this time after a page was closed, the page closed because the whole engine was ending.
 */
const pageCloseReportDelayMs = 1000;

/** One run of the engine process, with everything that belongs to it. */
export interface EngineRun extends ViewEngine {
  chromium: Chromium;
  newWindows: NewWindows;
  fileTransfers: FileTransfers;
  cookieBackup: CookieBackup;
}

/** Manages all views and the engine process, which starts with the first view and restarts after a crash. */
export class Engine {
  readonly hostContext: HostContext;
  readonly views = new Map<string, View>();
  /** Size of the box that shows web pages in the app, in CSS pixels. Hidden views are laid out for the same size. */
  viewSize = initialViewport;
  /** Whether pages behave as on a desktop with a mouse. Otherwise they behave as on a phone. */
  private _hasMouse = false;
  /** Plain text of the formatted content on the engine's clipboard. Empty when there is none. */
  plainTextOfFormattedCopy = "";
  /** The view whose pictures the client gets now. Undefined: none. */
  private _shownView: View | undefined;
  private readonly _pageCreatedOrShownListeners = new Set<() => void>();
  /** Scripts that run in every tab, in addition to the scripts of each view. */
  tabScripts: readonly PageScript[] = [];
  private _areTabsPaused = false;
  private _currentRunPromise: Promise<EngineRun> | undefined;
  private _isShutDown = false;
  private readonly _proxy: FilteringProxy;
  private readonly _bridgeGlobalNames: BridgeGlobalNames;
  private readonly _toHttpsUnlessConfiguredAsHttp: (url: string) => string;

  constructor(context: HostContext) {
    this.hostContext = context;
    this._proxy = new FilteringProxy(context.config.addressesByHostName);
    const secret = randomBytes(8).toString("hex");
    this._bridgeGlobalNames = {
      binding: `call_${secret}`,
      settleFunction: `settle_${secret}`,
      ...context.config.client.bridge,
    };
    const staysHttp = createPlainHttpCheck(context.config);
    this._toHttpsUnlessConfiguredAsHttp = (url) => toHttpsUnlessConfiguredAsHttp(url, staysHttp);
    context.onShutdown(() => this.shutDown());
  }

  /** The current run of the engine process. Undefined before the first view and after the process has ended. */
  get currentRunPromise(): Promise<EngineRun> | undefined {
    return this._currentRunPromise;
  }

  getOrStartRun(): Promise<EngineRun> {
    if (this._isShutDown) return Promise.reject(createViewGoneError());
    if (!this._currentRunPromise) {
      const newRun = this._startEngine();
      this._currentRunPromise = newRun;
      const onRunEnded = () => {
        if (this._currentRunPromise === newRun) this._currentRunPromise = undefined;
      };
      newRun.then(({ chromium }) => chromium.whenEnded.then(onRunEnded), onRunEnded);
    }
    return this._currentRunPromise;
  }

  async shutDown() {
    this._isShutDown = true;
    const engineRun = await this._currentRunPromise?.catch(() => undefined);
    if (engineRun) {
      engineRun.cookieBackup.stopSaving();
      await engineRun.cookieBackup.save().catch(() => undefined);
      await engineRun.chromium.end();
    }
    this._proxy.close();
  }

  getView(id: string): View {
    const view = this.views.get(id);
    if (!view) throw createViewGoneError();
    return view;
  }

  async createView(id: string, options: NewViewOptions) {
    if (this.views.has(id)) throw new PlatformError("refused", "A view with this id already exists");
    const view = new View(id, options.settings, () => this.getOrStartRun(), this._toHttpsUnlessConfiguredAsHttp);
    view.isOutsideTabs = options.isOutsideTabs === true;
    view.onPageAttached = this._notifyPageCreatedOrShown;
    this.views.set(id, view);
    try {
      const { newWindows } = await this.getOrStartRun();
      const windowPage = options.windowId === undefined ? undefined : newWindows.findPageAwaitingView(options.windowId);
      await view.create(options, windowPage);
      if (windowPage) newWindows.continueLoading(windowPage);
      // Closes the new page if its tab was closed in the meantime.
      if (this.views.get(id) !== view && view.page) this._closePage(view.page);
    } catch (error) {
      this.views.delete(id);
      throw error;
    }
  }

  async disposeView(id: string) {
    const { page } = this.getView(id);
    this.views.delete(id);
    if (page) this._closePage(page);
  }

  async setScriptsOfAllTabs(scripts: readonly PageScript[]) {
    // Keeps the objects of unchanged scripts, as pages only get new objects, and scripts may be large.
    this.tabScripts = scripts.map((script) => this.tabScripts.find((old) => isDeepStrictEqual(old, script)) ?? script);
    const engineRun = await this._currentRunPromise;
    for (const page of engineRun?.chromium.pages.values() ?? [])
      if (page.viewId || page.opener) this._installClientScriptsInPage(page);
  }

  private _installClientScriptsInPage(page: Page) {
    const view = this.views.get(page.viewId);
    page.clientScripts.setScripts([
      ...(view?.viewSpecificScripts ?? []),
      ...(view?.isOutsideTabs ? [] : this.tabScripts),
    ]);
  }

  private _closePage(page: Page) {
    // Without a view id, the page emits no further events.
    page.viewId = "";
    unawaited(async () => (await this._currentRunPromise)?.chromium.closePage(page), "web view");
  }

  /**
   * Brings the page of this view to the front, as the engine draws only one page at a time. Undefined: none is shown.
   */
  async showView(view: View | undefined) {
    this._shownView = view;
    const engineRun = await this._currentRunPromise;
    if (engineRun) await this._bringShownViewToFront(engineRun.chromium);
  }

  private async _bringShownViewToFront(chromium: Chromium) {
    const view = this._shownView;
    if (!view) await chromium.bringToFront(undefined);
    else if (view.page && !view.page.isClosed && !this._isViewPaused(view)) await chromium.bringToFront(view.page);
  }

  /**
   * Calls the listener when a view gets a new page, also after a crash, and when a page comes to the front. Returns a
   * function that removes the listener.
   */
  addPageCreatedOrShownListener(listener: () => void): () => void {
    this._pageCreatedOrShownListeners.add(listener);
    return () => this._pageCreatedOrShownListeners.delete(listener);
  }
  private _notifyPageCreatedOrShown = () => {
    for (const listener of this._pageCreatedOrShownListeners) listener();
  };

  /** Sets the size of the box that shows web pages, and lays out this page for the new size. */
  async setViewSize(size: { width: number; height: number; ratio: number }, page: Page) {
    this.viewSize = size;
    const engineRun = await this._currentRunPromise;
    await engineRun?.chromium.setPixelRatio(size.ratio);
    this.applyViewSize(page);
  }

  /** Makes all pages behave as on a desktop with a mouse, or as on a phone. */
  setHasMouse(hasMouse: boolean) {
    if (hasMouse === this._hasMouse) return;
    this._hasMouse = hasMouse;
    unawaited(async () => {
      const engineRun = await this._currentRunPromise?.catch(() => undefined);
      // Includes hidden pages. One of them in the phone mode would hide the scroll bars of others in the same process.
      for (const page of engineRun?.chromium.pages.values() ?? []) {
        page.documents.setTouchEmulated(!this._hasMouse);
        this.applyViewSize(page);
      }
    }, "web view");
  }

  /**
   * Forces a new layout by a short change of the height, as the engine ignores an unchanged size. After full screen, it
   * would otherwise keep room for browser bars that don't exist.
   */
  redoLayoutAfterFullScreen(page: Page) {
    this.applyViewSize(page, 1);
    this.applyViewSize(page);
  }

  applyViewSize({ session }: Page, extraHeight = 0) {
    const { width, ratio } = this.viewSize;
    const height = this.viewSize.height + extraHeight;
    session.post("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: ratio,
      // True removes the scroll bars that a mouse can drag.
      mobile: !this._hasMouse,
      // Keeps the text zoom working on a desktop.
      textLayoutMode: "mobile",
    });
  }

  setViewPaused(view: View, isPaused: boolean) {
    view.isPausedIndividually = isPaused;
    return this._applyPauses();
  }
  setAllTabsPaused(isPaused: boolean) {
    this._areTabsPaused = isPaused;
    return this._applyPauses();
  }

  private _isViewPaused = (view: View) => (this._areTabsPaused && !view.isOutsideTabs) || view.isPausedIndividually;

  private async _applyPauses() {
    const engineRun = await this._currentRunPromise;
    if (!engineRun) return;
    const { chromium } = engineRun;
    const views = [...this.views.values()];
    // A page that is frozen while it is in front would stay hidden after it is resumed.
    if (views.some((view) => this._isViewPaused(view) && view.page === chromium.frontPage))
      await chromium.bringToFront(undefined);
    await Promise.all(
      views.map(async (view) => {
        const { page } = view;
        const shouldFreeze = this._isViewPaused(view);
        if (
          !page ||
          page.isClosed ||
          page.hasCrashedOrHung ||
          page.isFrozen === shouldFreeze ||
          (shouldFreeze && (page.navigation.shouldDelayFreezing || page.userActions.mayAwaitResponse))
        )
          return;
        page.isFrozen = shouldFreeze;
        await page.session.send("Page.setWebLifecycleState", { state: shouldFreeze ? "frozen" : "active" });
      }),
    );
    await this._bringShownViewToFront(chromium);
  }

  private async _startEngine(): Promise<EngineRun> {
    this.plainTextOfFormattedCopy = "";
    const { hostContext } = this;
    const chromium = await Chromium.start({
      hostContext,
      proxyPort: await this._proxy.listen(),
      onPageCreated: (page) => this._setUpPage(page, engineRun),
      applyViewSize: (page) => this.applyViewSize(page),
      onPageInFront: this._notifyPageCreatedOrShown,
      onPageClosed: (page) => unawaited(this._reportClosedPageToClient(page, engineRun.chromium), "web view"),
    });
    const newWindows = new NewWindows(hostContext, chromium);
    const fileTransfers = new FileTransfers(hostContext, chromium);
    const cookieBackup = new CookieBackup(hostContext.folder, chromium);
    const requestInterceptor = new RequestInterceptor(hostContext, chromium, {
      offerNewWindow: (page, url) => newWindows.offerToClientOrClose(page, url),
    });
    const settingsAppliersByPage = new WeakMap<Page, PageSettingsApplier>();
    const engineRun: EngineRun = {
      chromium,
      newWindows,
      fileTransfers,
      cookieBackup,
      requestInterceptor,
      openBlankPage: () => chromium.takeSpareOrCreateBlankPage(),
      closePage: (page) => this._closePage(page),
      installScripts: (page) => this._installClientScriptsInPage(page),
      getSettingsApplier(page) {
        const settingsApplier =
          settingsAppliersByPage.get(page) ??
          new PageSettingsApplier(page, chromium.version, hostContext.config.simulatedPhone);
        settingsAppliersByPage.set(page, settingsApplier);
        return settingsApplier;
      },
    };
    void chromium.whenEnded.then(() => this._markPagesCrashedAfterEngineExit(engineRun));
    await requestInterceptor.interceptRequestsOfAllPages();
    await fileTransfers.start((page) => this.views.get(page.viewId)?.settings.allowDownloads === true);
    await chromium.startReportingPages();
    await cookieBackup.restoreAndStartSaving();
    return engineRun;
  }

  /** Sets up a new page. Must not wait, as the scripts of the page that opened it are blocked until this returns. */
  private _setUpPage(
    page: Page,
    { chromium, requestInterceptor, newWindows, fileTransfers, getSettingsApplier }: EngineRun,
  ) {
    if (needsOtherProgram(page.opener?.lastOpenedWindow.url ?? "")) {
      chromium.closePage(page);
      return;
    }
    page.prepareForScripts(this._bridgeGlobalNames);
    page.documents.setTouchEmulated(!this._hasMouse);
    forwardBridgeCalls(this.hostContext, page, this._bridgeGlobalNames.settleFunction);
    forwardConsole(page.session, (event) => page.emit(event));
    fileTransfers.forwardFileChoosers(page);
    // A page in a paused view still loads, and is frozen again afterwards.
    page.events.on("freezingDelayEnded", () => unawaited(this._applyPauses(), "web view"));
    page.events.on("otherProgramUrl", ({ url, isMainFrame }) => {
      unawaited(
        requestInterceptor.askClientToAllowNavigation(
          page.viewId ? page : (page.opener ?? page),
          url,
          "GET",
          isMainFrame,
        ),
        "web view",
      );
    });
    const openerView = this.views.get(page.opener?.viewId ?? "");
    if (!openerView) return;
    // Installs the scripts now, as the first document of a new window ignores scripts that come later.
    this._installClientScriptsInPage(page);
    getSettingsApplier(page).applySettings(openerView.settings);
    // Offers a window without a URL to the client here, as no request would announce it.
    if (page.opener?.lastOpenedWindow.url === "about:blank")
      unawaited(newWindows.offerToClientOrClose(page, null), "web view");
  }

  /**
   * Reports a closed page to the client. A page that a script closed also closes its tab. If the whole engine has
   * ended, the tab stays.
   */
  private async _reportClosedPageToClient(page: Page, { whenEnded }: Chromium) {
    const hasEngineEnded = await Promise.race([whenEnded.then(() => true), setTimeout(pageCloseReportDelayMs, false)]);
    if (!this._isShutDown) page.emit(hasEngineEnded ? { is: "rendererGone", didCrash: false } : { is: "closeWindow" });
  }

  private _markPagesCrashedAfterEngineExit({ chromium, cookieBackup }: EngineRun) {
    cookieBackup.stopSaving();
    if (this._isShutDown) return;
    log("Chromium ended by itself", "browser");
    for (const page of chromium.pages.values()) {
      page.markCrashedAndReportToClient(true);
      page.isClosed = true;
    }
  }
}
