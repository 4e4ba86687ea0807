import { PlatformError } from "../../src/platform/platform_error.ts";
import type {
  HistoryDirection,
  NewViewOptions,
  PageScript,
  StorageItem,
  ViewSettings,
} from "../../src/platform/web_views.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { createViewGoneError, type Page } from "./page.ts";
import { defaultViewSettings, type PageSettingsApplier } from "./page_settings.ts";
import type { RequestInterceptor } from "./requests.ts";

type LocalOrSession = "local" | "session";

/** The functions of the running engine that a view needs. */
export interface ViewEngine {
  openBlankPage(): Promise<Page>;
  closePage(page: Page): void;
  requestInterceptor: RequestInterceptor;
  getSettingsApplier(page: Page): PageSettingsApplier;
  /** Installs the scripts of the page's view and those that run in every tab. */
  installScripts(page: Page): void;
}

/** All types of stored site data except cookies, which hold the user's login. */
const storageTypesExceptCookies = "file_systems,indexeddb,local_storage,websql,service_workers,cache_storage";

/**
 * Normalizes a URL. Throws for everything but http, https and about:blank, as other URLs could read files of the host
 * or run scripts.
 */
export function checkAndNormalizeUrl(url: string): string {
  if (/^about:blank(#.*)?$/i.test(url)) return url;
  if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) {
    throw new PlatformError("refused", "Only http and https addresses can be opened");
  }
  return new URL(url).href;
}

/**
 * One view of the in-app browser. It outlives its page: after a crash, the next load creates a new page with the same
 * scripts and settings.
 */
export class View {
  readonly id: string;
  viewSpecificScripts: readonly PageScript[] = [];
  /** Whether the client has paused this single view. `pauseAllTabs`, which pauses all tabs, doesn't change this. */
  isPausedIndividually = false;
  /**
   * Whether the view isn't one of the browser's tabs. `pauseAllTabs` and the scripts for all tabs then don't apply to
   * it.
   */
  isOutsideTabs = false;
  settings: ViewSettings;
  page: Page | undefined;
  /** Called when the view has got a new page. */
  onPageAttached: (() => void) | undefined;
  private readonly _getOrStartEngine: () => Promise<ViewEngine>;
  private readonly _toHttpsUnlessConfiguredAsHttp: (url: string) => string;
  private _settingsApplier: PageSettingsApplier | undefined;
  private _pageReplacementPromise: Promise<void> | undefined;
  /** Number of the newest call of `load`. */
  private _lastLoadNumber = 0;

  constructor(
    id: string,
    settings: ViewSettings,
    startEngine: () => Promise<ViewEngine>,
    toHttpsUnlessConfiguredAsHttp: (url: string) => string,
  ) {
    this.id = id;
    this.settings = { ...defaultViewSettings, ...settings };
    this._getOrStartEngine = startEngine;
    this._toHttpsUnlessConfiguredAsHttp = toHttpsUnlessConfiguredAsHttp;
  }

  /** Attaches a page to this view, and applies the view's settings and scripts to it. */
  async attachPage(page: Page, engine: ViewEngine) {
    page.viewId = this.id;
    this.page = page;
    this._settingsApplier = engine.getSettingsApplier(page);
    this._settingsApplier.applySettings(this.settings);
    page.events.on("newDocument", () => this._settingsApplier?.onNewDocument());
    page.events.on("navigationStalled", (url) => {
      if (page.viewId !== this.id) return;
      page.hasCrashedOrHung = true;
      const html = engine.requestInterceptor.takeNextDocumentHtml(page, url);
      unawaited(html === undefined ? this.load(url) : this.loadHtml(html, url), "web view");
    });
    engine.installScripts(page);
    await page.waitForCommandsUnlessNavigating();
    this.onPageAttached?.();
  }

  async create({ scripts, url }: NewViewOptions, windowPage: Page | undefined) {
    const engine = await this._getOrStartEngine();
    this.viewSpecificScripts = scripts;
    await this.attachPage(windowPage ?? (await engine.openBlankPage()), engine);
    if (url && !windowPage) await this.load(url);
  }

  /** Opens a URL. With `historyDirection`, returns to the URL's entry in the page's history if there is one. */
  async load(url: string, historyDirection?: HistoryDirection) {
    const address = this._toHttpsUnlessConfiguredAsHttp(checkAndNormalizeUrl(url));
    const loadNumber = ++this._lastLoadNumber;
    const page = await this._getOrCreateRunningPage();
    const historyEntry = historyDirection && (await this._findHistoryEntry(address, historyDirection));
    // Stops if another URL was requested while the engine was asked for the history.
    if (loadNumber !== this._lastLoadNumber) return;
    if (historyEntry) page.navigation.startForApp("Page.navigateToHistoryEntry", { entryId: historyEntry.id });
    else page.navigation.startForApp("Page.navigate", { url: address });
  }

  /**
   * Finds the nearest history entry with this URL in the given direction, else in the other one. That happens after a
   * step back to a URL without an entry, which gets a new entry at the end.
   */
  private async _findHistoryEntry(url: string, direction: HistoryDirection) {
    const { entries, currentIndex } = await this.getHistory();
    const entryBefore = entries.slice(0, currentIndex).findLast((entry) => entry.url === url);
    const entryAfter = entries.slice(currentIndex + 1).find((entry) => entry.url === url);
    return direction === "back" ? (entryBefore ?? entryAfter) : (entryAfter ?? entryBefore);
  }

  async loadHtml(html: string, baseUrl: string) {
    const address = checkAndNormalizeUrl(baseUrl);
    const page = await this._getOrCreateRunningPage();
    const { requestInterceptor } = await this._getOrStartEngine();
    requestInterceptor.setNextDocumentHtml(page, address, html);
    page.navigation.startForApp("Page.navigate", { url: address });
  }

  async reload() {
    const previousPage = this.page;
    const page = await this._getOrCreateRunningPage();
    if (page === previousPage) page.navigation.startForApp("Page.reload");
    else if (previousPage && previousPage.navigation.url !== "about:blank")
      page.navigation.startForApp("Page.navigate", { url: previousPage.navigation.url });
  }

  async navigateHistory(by: -1 | 1): Promise<boolean> {
    const { entries, currentIndex } = await this.getHistory();
    const historyEntry = entries[currentIndex + by];
    if (!historyEntry) return false;
    this.runningPageOrThrow.navigation.startForApp("Page.navigateToHistoryEntry", { entryId: historyEntry.id });
    return true;
  }

  getHistory() {
    return this.runningPageOrThrow.sendWithRetries("Page.getNavigationHistory");
  }

  async getHtml(): Promise<string | null> {
    const page = this.runningPageOrThrow;
    if (page.navigation.state !== "waiting")
      return (await page.evaluate("document.documentElement.outerHTML")) as string | null;
    // Takes the HTML from a snapshot, as a page that is navigating runs no scripts.
    const { data } = await page.session.send("Page.captureSnapshot", { format: "mhtml" });
    return extractHtmlFromMhtml(data);
  }

  async setSettings(settings: Partial<ViewSettings>) {
    this.settings = { ...this.settings, ...settings };
    this._settingsApplier?.applySettings(this.settings);
  }

  async getStorageItems(kind: LocalOrSession): Promise<StorageItem[]> {
    const { entries } = await this.runningPageOrThrow.session.send(
      "DOMStorage.getDOMStorageItems",
      await this._getDomStorageId(kind),
    );
    return entries.map(([key = "", value = ""]) => ({ key, value }));
  }
  async setStorageItem(kind: LocalOrSession, key: string, value: string) {
    await this.runningPageOrThrow.session.send("DOMStorage.setDOMStorageItem", {
      ...(await this._getDomStorageId(kind)),
      key,
      value,
    });
  }
  async removeStorageItem(kind: LocalOrSession, key: string) {
    await this.runningPageOrThrow.session.send("DOMStorage.removeDOMStorageItem", {
      ...(await this._getDomStorageId(kind)),
      key,
    });
  }
  async getStorageUsageAndQuota() {
    const { usage, quota } = await this.runningPageOrThrow.session.send("Storage.getUsageAndQuota", {
      origin: this._origin,
    });
    return { usage, quota };
  }
  async deleteNonCookieData() {
    await this.runningPageOrThrow.session.send("Storage.clearDataForOrigin", {
      origin: this._origin,
      storageTypes: storageTypesExceptCookies,
    });
  }

  /** Returns the page. Throws if it is closed or has crashed. */
  get runningPageOrThrow(): Page {
    if (!this.page) throw createViewGoneError();
    this.page.throwIfClosedOrCrashed();
    return this.page;
  }

  /** Returns the page for a load, and first replaces a closed or crashed one. */
  private async _getOrCreateRunningPage(): Promise<Page> {
    if (!this.page || this.page.isClosed || this.page.hasCrashedOrHung) {
      this._pageReplacementPromise ??= this._replacePage();
      await this._pageReplacementPromise.finally(() => {
        this._pageReplacementPromise = undefined;
      });
    }
    return this.page!;
  }

  private async _replacePage() {
    const engine = await this._getOrStartEngine();
    const previousPage = this.page;
    const page = await engine.openBlankPage();
    // Keeps the URL for the next `reload`, as the new page may crash, too, before it has opened the URL.
    if (previousPage) page.navigation.url = previousPage.navigation.url;
    await this.attachPage(page, engine);
    if (previousPage) engine.closePage(previousPage);
  }

  private get _origin() {
    return new URL(this.runningPageOrThrow.navigation.url).origin;
  }

  private async _getDomStorageId(kind: LocalOrSession) {
    const { session, targetId } = this.runningPageOrThrow;
    await session.send("DOMStorage.enable");
    const { storageKey } = await session.send("Storage.getStorageKey", { frameId: targetId });
    return { storageId: { storageKey, isLocalStorage: kind === "local" } };
  }
}

/** Extracts the main document from an MHTML snapshot: the first part that is HTML. */
function extractHtmlFromMhtml(mhtml: string): string | null {
  const htmlPart = /\r\nContent-Type: text\/html\r\n(?:[^\r]+\r\n)*\r\n([\s\S]*?)\r\n------MultipartBoundary/.exec(
    mhtml,
  )?.[1];
  if (htmlPart === undefined) return null;
  const bytes = htmlPart
    .replace(/=\r\n/g, "")
    .replace(/=([0-9A-F]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(bytes, "latin1").toString("utf8");
}
