import { randomBytes } from "node:crypto";
import { setTimeout } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { NewView, PageScript } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { answerCalls } from "./bridge.ts";
import { Chromium } from "./chromium.ts";
import { readConsole } from "./console.ts";
import { CookieCopy } from "./cookies.ts";
import { answerDialogs } from "./dialogs.ts";
import { Downloads } from "./downloads.ts";
import { firstSize } from "./launcher.ts";
import { gone, isOutside, type Page } from "./page.ts";
import { FilteringProxy } from "./proxy.ts";
import { asSecure, keepsHttp, Requests } from "./requests.ts";
import type { BridgeNames } from "./scripts_in_page.ts";
import { PageSettings } from "./settings.ts";
import { View, type ViewHost } from "./view.ts";
import { Windows } from "./windows.ts";

/** Maximum time between the closing of a page and the exit of the engine, when the whole engine ends. */
const goodbyeMs = 1000;

/** One run of the engine process, with everything that belongs to it. */
export interface Running extends ViewHost {
  chromium: Chromium;
  windows: Windows;
  downloads: Downloads;
  cookies: CookieCopy;
}

/** Manages all views and the engine process, which starts with the first view and restarts after a crash. */
export class Engine {
  readonly context: HostContext;
  readonly views = new Map<string, View>();
  /** Size of the box that shows web pages in the app, in CSS pixels. Hidden views are laid out for the same size. */
  size = firstSize;
  /** Plain text of the formatted content on the engine's clipboard. Empty when there is none. */
  copied = "";
  /** The view whose pictures the client gets now. Undefined: none. */
  private _watched: View | undefined;
  /** The view that the user looked at last, also after leaving the browser. */
  private _current: View | undefined;
  private readonly _pageListeners = new Set<() => void>();
  /** Scripts that run in every tab, in addition to the scripts of each view. */
  private _scripts: readonly PageScript[] = [];
  private _allPaused = false;
  private _running: Promise<Running> | undefined;
  private _hasEnded = false;
  private readonly _proxy: FilteringProxy;
  private readonly _names: BridgeNames;
  private readonly _asSecure: (url: string) => string;

  constructor(context: HostContext) {
    this.context = context;
    this._proxy = new FilteringProxy(context.config.localNames);
    const secret = randomBytes(8).toString("hex");
    this._names = { binding: `call_${secret}`, settle: `settle_${secret}`, ...context.config.page.bridge };
    const keeps = keepsHttp(context.config);
    this._asSecure = (url) => asSecure(url, keeps);
    context.onShutdown(() => this.end());
  }

  /** The current run of the engine process. Undefined before the first view and after the process has ended. */
  get running(): Promise<Running> | undefined {
    return this._running;
  }

  start(): Promise<Running> {
    if (this._hasEnded) return Promise.reject(gone());
    if (!this._running) {
      const running = this._start();
      this._running = running;
      const forget = () => {
        if (this._running === running) this._running = undefined;
      };
      running.then(({ chromium }) => chromium.ended.then(forget), forget);
    }
    return this._running;
  }

  async end() {
    this._hasEnded = true;
    const running = await this._running?.catch(() => undefined);
    if (running) {
      running.cookies.stop();
      await running.cookies.save().catch(() => undefined);
      await running.chromium.end();
    }
    this._proxy.close();
  }

  view(id: string): View {
    const view = this.views.get(id);
    if (!view) throw gone();
    return view;
  }

  async create(id: string, options: NewView) {
    if (this.views.has(id)) throw new PlatformError("refused", "There is a view of this name already");
    const view = new View(id, options.settings, () => this.start(), this._asSecure);
    view.isApart = options.isApart === true;
    view.onPage = this._tellPage;
    this.views.set(id, view);
    try {
      const { windows } = await this.start();
      const window = options.windowId === undefined ? undefined : windows.take(options.windowId);
      await view.create(options, window);
      if (window) windows.taken(window);
      // Closes the new page if its tab was closed in the meantime.
      if (this.views.get(id) !== view && view.page) this._close(view.page);
    } catch (error) {
      this.views.delete(id);
      throw error;
    }
  }

  async dispose(id: string) {
    const { page } = this.view(id);
    this.views.delete(id);
    if (page) this._close(page);
  }

  async setScripts(scripts: readonly PageScript[]) {
    // Keeps the objects of unchanged scripts, as pages only get new objects, and scripts may be large.
    this._scripts = scripts.map((script) => this._scripts.find((old) => isDeepStrictEqual(old, script)) ?? script);
    const running = await this._running;
    for (const page of running?.chromium.pages.values() ?? []) if (page.view || page.opener) this._giveScripts(page);
  }

  private _giveScripts(page: Page) {
    const view = this.views.get(page.view);
    page.scripts.set([...(view?.scripts ?? []), ...(view?.isApart ? [] : this._scripts)]);
  }

  private _close(page: Page) {
    // Without a view id, the page emits no further events.
    page.view = "";
    unawaited(async () => (await this._running)?.chromium.close(page), "web view");
  }

  /**
   * Brings the page of this view to the front, as the engine draws only one page at a time. Undefined: none is shown.
   */
  async watch(view: View | undefined) {
    this._watched = view;
    this._current = view ?? this._current;
    const running = await this._running;
    if (running) await this._showWatched(running.chromium);
  }

  private async _showWatched(chromium: Chromium) {
    const view = this._watched;
    if (!view) await chromium.bringToFront(undefined);
    else if (view.page && !view.page.isClosed && !this._stops(view)) await chromium.bringToFront(view.page);
  }

  /**
   * Calls the listener when a view gets a new page, also after a crash, and when a page comes to the front. Returns a
   * function that removes the listener.
   */
  onPage(listener: () => void): () => void {
    this._pageListeners.add(listener);
    return () => this._pageListeners.delete(listener);
  }
  private _tellPage = () => {
    for (const listener of this._pageListeners) listener();
  };

  /** Waits while the user looks at another tab, unless that tab is blocked by the same dialog as this page. */
  private async _untilCurrent(page: Page) {
    const isAside = () => {
      const current = this.views.get(this._current?.id ?? "")?.page;
      return current !== undefined && current.group !== page.group && !page.isClosed;
    };
    while (isAside()) {
      await new Promise<void>((done) => {
        const stop = this.onPage(() => {
          stop();
          done();
        });
      });
    }
  }

  /** Sets the size of the box that shows web pages, and lays out this page for the new size. */
  async setSize(size: { width: number; height: number; ratio: number }, page: Page) {
    this.size = size;
    const running = await this._running;
    await running?.chromium.setRatio(size.ratio);
    this.layOut(page);
  }

  /**
   * Forces a new layout by a short change of the height, as the engine ignores an unchanged size. After full screen, it
   * would otherwise keep room for browser bars that don't exist.
   */
  layOutAnew(page: Page) {
    this.layOut(page, 1);
    this.layOut(page);
  }

  layOut({ session }: Page, more = 0) {
    const { width, ratio } = this.size;
    const height = this.size.height + more;
    session.post("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: ratio, mobile: true });
  }

  pause(view: View, pauses: boolean) {
    view.isPaused = pauses;
    return this._applyPauses();
  }
  pauseAll(pauses: boolean) {
    this._allPaused = pauses;
    return this._applyPauses();
  }

  private _stops = (view: View) => (this._allPaused && !view.isApart) || view.isPaused;

  private async _applyPauses() {
    const running = await this._running;
    if (!running) return;
    const { chromium } = running;
    const views = [...this.views.values()];
    // A page that is frozen while it is in front would stay hidden after it is resumed.
    if (views.some((view) => this._stops(view) && view.page === chromium.front)) await chromium.bringToFront(undefined);
    await Promise.all(
      views.map(async (view) => {
        const { page } = view;
        const stops = this._stops(view);
        if (!page || page.isClosed || page.isLost || page.isStopped === stops || (stops && page.isUnderWay)) return;
        page.isStopped = stops;
        await page.session.send("Page.setWebLifecycleState", { state: stops ? "frozen" : "active" });
      }),
    );
    await this._showWatched(chromium);
  }

  private async _start(): Promise<Running> {
    this.copied = "";
    const { context } = this;
    const chromium = await Chromium.start({
      context,
      proxyPort: await this._proxy.listen(),
      onPage: (page) => this._prepare(page, running),
      layOut: (page) => this.layOut(page),
      onFront: this._tellPage,
      onPageClosed: (page) => unawaited(this._closed(page, running.chromium), "web view"),
    });
    const windows = new Windows(context, chromium);
    const downloads = new Downloads(context, chromium);
    const cookies = new CookieCopy(context.folder, chromium);
    const requests = new Requests(context, chromium, {
      onWindow: (page, url) => windows.offer(page, url),
      onAnswer: (url, answer) => downloads.remember(url, answer),
    });
    const settings = new WeakMap<Page, PageSettings>();
    const running: Running = {
      chromium,
      windows,
      downloads,
      cookies,
      requests,
      newPage: () => chromium.newPage(),
      closePage: (page) => this._close(page),
      giveScripts: (page) => this._giveScripts(page),
      pageSettings(page) {
        const made = settings.get(page) ?? new PageSettings(page, chromium.version, context.config.device);
        settings.set(page, made);
        return made;
      },
    };
    void chromium.ended.then(() => this._lost(running));
    await requests.start();
    await downloads.start((page) => this.views.get(page.view)?.settings.allowDownloads === true);
    await chromium.open();
    await cookies.restore();
    return running;
  }

  /** Sets up a new page. Must not wait, as the scripts of the page that opened it are blocked until this returns. */
  private _prepare(page: Page, { chromium, requests, windows, downloads, pageSettings }: Running) {
    if (isOutside(page.opener?.opens ?? "")) {
      chromium.close(page);
      return;
    }
    page.prepare(this._names);
    answerCalls(this.context, page, this._names.settle);
    answerDialogs(this.context, page, () => this._untilCurrent(page));
    readConsole(page.session, (news) => page.tell(news));
    downloads.watchChoosers(page);
    // A page in a paused view still loads, and is frozen again afterwards.
    page.onLoaded = () => unawaited(this._applyPauses(), "web view");
    page.onOutside = (url, isMainFrame) => {
      unawaited(requests.askForMove(page.view ? page : (page.opener ?? page), url, "GET", isMainFrame), "web view");
    };
    const opener = this.views.get(page.opener?.view ?? "");
    if (!opener) return;
    // Installs the scripts now, as the first document of a new window ignores scripts that come later.
    this._giveScripts(page);
    pageSettings(page).apply(opener.settings);
    // Offers a window without a URL to the client here, as no request would announce it.
    if (page.opener?.opens === "about:blank") unawaited(windows.offer(page, null), "web view");
  }

  /**
   * Reports a closed page to the client. A page that a script closed also closes its tab. If the whole engine has
   * ended, the tab stays.
   */
  private async _closed(page: Page, { ended }: Chromium) {
    const isOver = await Promise.race([ended.then(() => true), setTimeout(goodbyeMs, false)]);
    if (!this._hasEnded) page.tell(isOver ? { is: "rendererGone", didCrash: false } : { is: "closeWindow" });
  }

  private _lost({ chromium, cookies }: Running) {
    cookies.stop();
    if (this._hasEnded) return;
    log("Chromium ended by itself", "browser");
    for (const page of chromium.pages.values()) {
      page.lose(true);
      page.isClosed = true;
    }
  }
}
