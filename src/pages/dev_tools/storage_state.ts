import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { platform } from "../../platform/platform.ts";
import type { Cookie, SiteLogin, StorageItem } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText } from "../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";
import { TableSort } from "./table_sort.ts";

export type StoreKind = "local" | "session";

const bytesIn = (text: string) => new TextEncoder().encode(text).length;
export const sizeOf = ({ key, value }: StorageItem) => bytesIn(key) + bytesIn(value);

const itemColumns = { key: ({ key }: StorageItem) => key, value: ({ value }: StorageItem) => value, size: sizeOf };

/** What the engine keeps for a page. Each part is undefined until it is read, and empty where it can't be. */
export class StorageState {
  /** Where the page is; null: nowhere that could keep anything. */
  url: string | null | undefined = undefined;
  cookies: readonly Cookie[] | undefined = undefined;
  items: Partial<Record<StoreKind, readonly StorageItem[]>> = {};
  logins: readonly SiteLogin[] | undefined = undefined;
  disk: { usage: number; quota: number } | undefined = undefined;

  readonly cookieSort = new TableSort<Cookie>(
    { name: ({ name }) => name, value: ({ value }) => value },
    {
      column: [prefs.getDevToolsStorageCookiesSortColumn, prefs.setDevToolsStorageCookiesSortColumn],
      ascending: [prefs.getDevToolsStorageCookiesSortAscending, prefs.setDevToolsStorageCookiesSortAscending],
    },
  );
  readonly itemSorts = {
    local: new TableSort<StorageItem>(itemColumns, {
      column: [prefs.getDevToolsStorageLocalSortColumn, prefs.setDevToolsStorageLocalSortColumn],
      ascending: [prefs.getDevToolsStorageLocalSortAscending, prefs.setDevToolsStorageLocalSortAscending],
    }),
    session: new TableSort<StorageItem>(itemColumns, {
      column: [prefs.getDevToolsStorageSessionSortColumn, prefs.setDevToolsStorageSessionSortColumn],
      ascending: [prefs.getDevToolsStorageSessionSortAscending, prefs.setDevToolsStorageSessionSortAscending],
    }),
  };
  readonly loginSort = new TableSort<SiteLogin>(
    { username: ({ user }) => user, password: ({ password }) => password },
    {
      column: [prefs.getDevToolsStorageHttpAuthSortColumn, prefs.setDevToolsStorageHttpAuthSortColumn],
      ascending: [prefs.getDevToolsStorageHttpAuthSortAscending, prefs.setDevToolsStorageHttpAuthSortAscending],
    },
  );
  private readonly _page: ToolPage;
  private _reads = 0;

  constructor(page: ToolPage) {
    this._page = page;
    makeAutoObservable<StorageState, "_page" | "_reads">(
      this,
      {
        cookies: observableRef,
        logins: observableRef,
        disk: observableRef,
        cookieSort: false,
        itemSorts: false,
        loginSort: false,
        _page: false,
        _reads: false,
      },
      { autoBind: true },
    );
  }

  get origin(): string | null {
    return this.url ? new URL(this.url).origin : null;
  }

  async start() {
    const { local, session } = this.itemSorts;
    await Promise.all([this.cookieSort, local, session, this.loginSort].map((sort) => sort.load()));
  }

  /** Reads all of it. What a later read finds is newer. */
  async load() {
    const turn = ++this._reads;
    const view = this._page.controller?.view;
    if (!view) return;
    const { webViews } = platform();
    const address = await view.url().catch(() => null);
    const url = address && /^https?:/.test(address) ? address : null;
    const take = (found: Partial<Pick<StorageState, "url" | "cookies" | "items" | "logins" | "disk">>) =>
      runInAction(() => {
        if (turn === this._reads) Object.assign(this, found);
      });
    // A page that hangs doesn't tell its items; all else the browser knows by itself.
    const items = Promise.all([
      url ? view.storageItems("local").catch(() => []) : [],
      url ? view.storageItems("session").catch(() => []) : [],
    ]);
    const [cookies, logins, disk] = await Promise.all([
      url ? webViews.cookies(url).catch(() => []) : [],
      webViews.logins().catch(() => []),
      url ? view.quota().catch(() => undefined) : undefined,
    ]);
    take({ url, cookies, logins, disk, items: url === this.url ? this.items : {} });
    const [local, session] = await items;
    take({ items: { local, session } });
  }

  /** Does it, and reads all anew. False: it didn't work, and the player knows. */
  private async _change(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      showBrowserToast({ text: errorText(error), color: toastColors.red });
      return false;
    } finally {
      unawaited(this.load, "storage");
    }
  }

  /** Without what the player deletes, at once: whoever taps again on a slow line would else hit the row that moves up. */
  private _showWithout(rest: Partial<Pick<StorageState, "cookies" | "items" | "logins">>) {
    // What is still being read knows nothing of it.
    this._reads++;
    Object.assign(this, rest);
  }

  private get _site(): string {
    if (!this.url) throw new Error("This page can't keep anything");
    return this.url;
  }

  addCookie(cookie: Cookie) {
    return this._change(async () => platform().webViews.setCookie(this._site, cookie));
  }
  /** Whatever the change doesn't name stays as it is. */
  editCookie(cookie: Cookie, change: Pick<Cookie, "value" | "expiresMs">) {
    // Named, the page's own host would stand for all below it, too: that would be another cookie.
    const domain = cookie.domain?.startsWith(".") ? cookie.domain : undefined;
    return this.addCookie({ ...cookie, ...change, domain });
  }
  deleteCookies(cookies: readonly Cookie[]) {
    this._showWithout({ cookies: this.cookies?.filter((one) => !cookies.includes(one)) });
    return this._change(() =>
      Promise.all(
        cookies.map(async ({ name, domain, path = "/", partition }) =>
          platform().webViews.deleteCookie(this._site, name, domain, path, partition),
        ),
      ),
    );
  }

  setItem(kind: StoreKind, key: string, value: string) {
    return this._change(async () => this._page.controller?.view.setStorageItem(kind, key, value));
  }
  removeItem(kind: StoreKind, key: string) {
    this._showWithout({ items: { ...this.items, [kind]: this.items[kind]?.filter((one) => one.key !== key) } });
    return this._change(async () => this._page.controller?.view.removeStorageItem(kind, key));
  }
  clearDisk() {
    return this._change(async () => this._page.controller?.view.deleteOrigin());
  }

  forgetLogins(logins: readonly SiteLogin[]) {
    this._showWithout({ logins: this.logins?.filter((one) => !logins.includes(one)) });
    return this._change(() => platform().webViews.forgetLogins(logins.map(({ host, realm }) => ({ host, realm }))));
  }
}
