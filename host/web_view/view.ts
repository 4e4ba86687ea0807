import { PlatformError } from "../../src/platform/platform_error.ts";
import type { NewView, PageScript, StorageItem, ViewSettings } from "../../src/platform/web_views.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { gone, type Page } from "./page.ts";
import type { Requests } from "./requests.ts";
import { type PageSettings, standardSettings } from "./settings.ts";

type StorageKind = "local" | "session";

/** What a view needs of the browser that is running now. */
export interface ViewHost {
  newPage(): Promise<Page>;
  closePage(page: Page): void;
  requests: Requests;
  pageSettings(page: Page): PageSettings;
  /** Gives the page the scripts of its view and those of all. */
  giveScripts(page: Page): void;
}

/** All that a site keeps, but for its cookies: they hold the player's login. */
const withoutLogins = "file_systems,indexeddb,local_storage,websql,service_workers,cache_storage";

/** Only what a browser's address field would open; everything else could read files or run scripts of ours. */
export function checkAddress(url: string): string {
  if (/^about:blank(#.*)?$/i.test(url)) return url;
  if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) {
    throw new PlatformError("refused", "Only http and https addresses can be opened");
  }
  return new URL(url).href;
}

/**
 * One view of the app. It outlives its page: after a crash of the browser the next load gets a new one with the same
 * scripts and settings.
 */
export class View {
  readonly id: string;
  scripts: readonly PageScript[] = [];
  /** The player's own pause; `pauseAll` is another. */
  isPaused = false;
  /** Outside the browser's tabs, which rest together. */
  isApart = false;
  settings: ViewSettings;
  page: Page | undefined;
  /** It has got another page. */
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

  /** From now on this page belongs to this view. */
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
    // Scripts don't answer now, but a copy of the page can be had.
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

  /** The page, when it can answer. */
  get live(): Page {
    if (!this.page) throw gone();
    this.page.check();
    return this.page;
  }

  /** The page for a load, which also repairs one that was lost. */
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

/** The main document out of a saved page: the first part that is HTML. */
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
