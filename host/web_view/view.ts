import { PlatformError } from "../../src/platform/platform_error.ts";
import type { NewView, PageScript, StorageItem, ViewSettings } from "../../src/platform/web_views.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { gone, type Page } from "./page.ts";
import type { Requests } from "./requests.ts";
import { type PageSettings, standardSettings } from "./settings.ts";

type StorageKind = "local" | "session";

/** The functions of the running engine that a view needs. */
export interface ViewHost {
  newPage(): Promise<Page>;
  closePage(page: Page): void;
  requests: Requests;
  pageSettings(page: Page): PageSettings;
  /** Installs the scripts of the page's view and those that run in every tab. */
  giveScripts(page: Page): void;
}

/** All types of stored site data except cookies, which hold the user's login. */
const withoutLogins = "file_systems,indexeddb,local_storage,websql,service_workers,cache_storage";

/**
 * Returns the normalized URL. Throws for everything but http, https and about:blank, as other URLs could read files of
 * the host or run scripts.
 */
export function checkAddress(url: string): string {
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
  scripts: readonly PageScript[] = [];
  /** Whether this view was paused by itself, as opposed to `pauseAll`, which pauses all tabs. */
  isPaused = false;
  /**
   * Whether the view isn't one of the browser's tabs. `pauseAll` and the scripts for all tabs then don't apply to it.
   */
  isApart = false;
  settings: ViewSettings;
  page: Page | undefined;
  /** Called when the view has got a new page. */
  onPage: (() => void) | undefined;
  private readonly _start: () => Promise<ViewHost>;
  private readonly _asSecure: (url: string) => string;
  private _pageSettings: PageSettings | undefined;
  private _reviving: Promise<void> | undefined;

  constructor(id: string, settings: ViewSettings, start: () => Promise<ViewHost>, asSecure: (url: string) => string) {
    this.id = id;
    this.settings = { ...standardSettings, ...settings };
    this._start = start;
    this._asSecure = asSecure;
  }

  /** Attaches a page to this view, and applies the view's settings and scripts to it. */
  async show(page: Page, host: ViewHost) {
    page.view = this.id;
    this.page = page;
    this._pageSettings = host.pageSettings(page);
    this._pageSettings.apply(this.settings);
    page.onDocument = () => this._pageSettings?.scale();
    page.onHang = (url) => {
      if (page.view !== this.id) return;
      page.isLost = true;
      unawaited(this.load(url), "web view");
    };
    host.giveScripts(page);
    await page.settled();
    this.onPage?.();
  }

  async create({ scripts, url }: NewView, adopted: Page | undefined) {
    const host = await this._start();
    this.scripts = scripts;
    await this.show(adopted ?? (await host.newPage()), host);
    if (url && !adopted) await this.load(url);
  }

  async load(url: string) {
    const address = this._asSecure(checkAddress(url));
    (await this._livePage()).go("Page.navigate", { url: address });
  }

  async loadHtml(html: string, baseUrl: string) {
    const address = checkAddress(baseUrl);
    const page = await this._livePage();
    const { requests } = await this._start();
    requests.write(page, html);
    page.go("Page.navigate", { url: address });
  }

  async reload() {
    const old = this.page;
    const page = await this._livePage();
    if (page === old) page.go("Page.reload");
    else if (old && old.url !== "about:blank") page.go("Page.navigate", { url: old.url });
  }

  async move(by: -1 | 1): Promise<boolean> {
    const { entries, currentIndex } = await this.history();
    const entry = entries[currentIndex + by];
    if (!entry) return false;
    this.live.go("Page.navigateToHistoryEntry", { entryId: entry.id });
    return true;
  }

  history() {
    return this.live.insist("Page.getNavigationHistory");
  }

  async html(): Promise<string | null> {
    const page = this.live;
    if (!page.isMoving) return (await page.evaluate("document.documentElement.outerHTML")) as string | null;
    // A page that is navigating runs no scripts, so its HTML is taken from a snapshot.
    const { data } = await page.session.send("Page.captureSnapshot", { format: "mhtml" });
    return htmlOf(data);
  }

  async setSettings(settings: Partial<ViewSettings>) {
    this.settings = { ...this.settings, ...settings };
    this._pageSettings?.apply(this.settings);
  }

  async storageItems(kind: StorageKind): Promise<StorageItem[]> {
    const { entries } = await this.live.session.send("DOMStorage.getDOMStorageItems", await this._storage(kind));
    return entries.map(([key = "", value = ""]) => ({ key, value }));
  }
  async setStorageItem(kind: StorageKind, key: string, value: string) {
    await this.live.session.send("DOMStorage.setDOMStorageItem", { ...(await this._storage(kind)), key, value });
  }
  async removeStorageItem(kind: StorageKind, key: string) {
    await this.live.session.send("DOMStorage.removeDOMStorageItem", { ...(await this._storage(kind)), key });
  }
  async quota() {
    const { usage, quota } = await this.live.session.send("Storage.getUsageAndQuota", { origin: this._origin });
    return { usage, quota };
  }
  async deleteOrigin() {
    await this.live.session.send("Storage.clearDataForOrigin", { origin: this._origin, storageTypes: withoutLogins });
  }

  /** Returns the page. Throws if it is closed or has crashed. */
  get live(): Page {
    if (!this.page) throw gone();
    this.page.check();
    return this.page;
  }

  /** Returns the page for a load, and first replaces a closed or crashed one. */
  private async _livePage(): Promise<Page> {
    if (!this.page || this.page.isClosed || this.page.isLost) {
      this._reviving ??= this._revive();
      await this._reviving.finally(() => {
        this._reviving = undefined;
      });
    }
    return this.page!;
  }

  private async _revive() {
    const host = await this._start();
    const old = this.page;
    await this.show(await host.newPage(), host);
    if (old) host.closePage(old);
  }

  private get _origin() {
    return new URL(this.live.url).origin;
  }

  private async _storage(kind: StorageKind) {
    const { session, target } = this.live;
    await session.send("DOMStorage.enable");
    const { storageKey } = await session.send("Storage.getStorageKey", { frameId: target });
    return { storageId: { storageKey, isLocalStorage: kind === "local" } };
  }
}

/** Extracts the main document from an MHTML snapshot: the first part that is HTML. */
function htmlOf(mhtml: string): string | null {
  const part = /\r\nContent-Type: text\/html\r\n(?:[^\r]+\r\n)*\r\n([\s\S]*?)\r\n------MultipartBoundary/.exec(
    mhtml,
  )?.[1];
  if (part === undefined) return null;
  const bytes = part
    .replace(/=\r\n/g, "")
    .replace(/=([0-9A-F]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(bytes, "latin1").toString("utf8");
}
