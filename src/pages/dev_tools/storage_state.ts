import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { platform } from "../../platform/platform.ts";
import type { Cookie, HttpAuthLogin, StorageItem } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText } from "../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";
import { TableSort } from "./table_sort.ts";

export type LocalOrSession = "local" | "session";

const countBytes = (text: string) => new TextEncoder().encode(text).length;
export const getItemSize = ({ key, value }: StorageItem) => countBytes(key) + countBytes(value);

const itemSortValueGetters = {
  key: ({ key }: StorageItem) => key,
  value: ({ value }: StorageItem) => value,
  size: getItemSize,
};

/**
 * Cookies, storage entries, logins and disk usage of a web page. Each is undefined until loaded, and empty if loading
 * failed.
 */
export class WebPageStorageState {
  /** URL of the web page. Null if the page has no storage, e.g. an empty tab. */
  url: string | null | undefined = undefined;
  cookies: readonly Cookie[] | undefined = undefined;
  localAndSessionItems: Partial<Record<LocalOrSession, readonly StorageItem[]>> = {};
  httpAuthLoginsOfAllSites: readonly HttpAuthLogin[] | undefined = undefined;
  /** How many bytes the website has stored, and how many it may store. Also undefined if loading failed. */
  diskUsageAndQuota: { usage: number; quota: number } | undefined = undefined;

  readonly cookieTableSort = new TableSort<Cookie>(
    { name: ({ name }) => name, value: ({ value }) => value },
    {
      sortColumnIndexAccessors: [prefs.getDevToolsStorageCookiesSortColumn, prefs.setDevToolsStorageCookiesSortColumn],
      isAscendingAccessors: [
        prefs.getDevToolsStorageCookiesSortAscending,
        prefs.setDevToolsStorageCookiesSortAscending,
      ],
    },
  );
  readonly itemTableSorts = {
    local: new TableSort<StorageItem>(itemSortValueGetters, {
      sortColumnIndexAccessors: [prefs.getDevToolsStorageLocalSortColumn, prefs.setDevToolsStorageLocalSortColumn],
      isAscendingAccessors: [prefs.getDevToolsStorageLocalSortAscending, prefs.setDevToolsStorageLocalSortAscending],
    }),
    session: new TableSort<StorageItem>(itemSortValueGetters, {
      sortColumnIndexAccessors: [prefs.getDevToolsStorageSessionSortColumn, prefs.setDevToolsStorageSessionSortColumn],
      isAscendingAccessors: [
        prefs.getDevToolsStorageSessionSortAscending,
        prefs.setDevToolsStorageSessionSortAscending,
      ],
    }),
  };
  readonly httpAuthTableSort = new TableSort<HttpAuthLogin>(
    { username: ({ user }) => user, password: ({ password }) => password },
    {
      sortColumnIndexAccessors: [
        prefs.getDevToolsStorageHttpAuthSortColumn,
        prefs.setDevToolsStorageHttpAuthSortColumn,
      ],
      isAscendingAccessors: [
        prefs.getDevToolsStorageHttpAuthSortAscending,
        prefs.setDevToolsStorageHttpAuthSortAscending,
      ],
    },
  );
  readonly #page: TabPage;
  #loadCount = 0;

  constructor(page: TabPage) {
    this.#page = page;
    makeAutoObservable(
      this,
      {
        cookies: observableRef,
        httpAuthLoginsOfAllSites: observableRef,
        diskUsageAndQuota: observableRef,
        cookieTableSort: false,
        itemTableSorts: false,
        httpAuthTableSort: false,
      },
      { autoBind: true },
    );
  }

  get origin(): string | null {
    return this.url ? new URL(this.url).origin : null;
  }

  async loadSortOrders() {
    const { local, session } = this.itemTableSorts;
    await Promise.all([this.cookieTableSort, local, session, this.httpAuthTableSort].map((sort) => sort.load()));
  }

  /** Reloads everything but the sort orders. A newer call discards the results of an older one. */
  async load() {
    const loadNumber = ++this.#loadCount;
    const engineView = this.#page.controller?.view;
    if (!engineView) return;
    const { webViews } = platform();
    const currentUrl = await engineView.getUrl().catch(() => null);
    const url = currentUrl && /^https?:/.test(currentUrl) ? currentUrl : null;
    const applyIfLatest = (
      loadedData: Partial<
        Pick<
          WebPageStorageState,
          "url" | "cookies" | "localAndSessionItems" | "httpAuthLoginsOfAllSites" | "diskUsageAndQuota"
        >
      >,
    ) =>
      runInAction(() => {
        if (loadNumber === this.#loadCount) Object.assign(this, loadedData);
      });
    // Loads the storage entries separately: a web page that doesn't respond can't report them, while the engine knows
    // everything else.
    const itemsPromise = Promise.all([
      url ? engineView.getStorageItems("local").catch(() => []) : [],
      url ? engineView.getStorageItems("session").catch(() => []) : [],
    ]);
    const [cookies, logins, disk] = await Promise.all([
      url ? webViews.getCookies(url).catch(() => []) : [],
      webViews.getHttpAuthLogins().catch(() => []),
      url ? engineView.getStorageUsageAndQuota().catch(() => undefined) : undefined,
    ]);
    applyIfLatest({
      url,
      cookies,
      httpAuthLoginsOfAllSites: logins,
      diskUsageAndQuota: disk,
      localAndSessionItems: url === this.url ? this.localAndSessionItems : {},
    });
    const [local, session] = await itemsPromise;
    applyIfLatest({ localAndSessionItems: { local, session } });
  }

  /** Makes a change, then reloads everything. After an error, shows a message and resolves to false. */
  private async _changeAndReload(makeChange: () => Promise<unknown>): Promise<boolean> {
    try {
      await makeChange();
      return true;
    } catch (error) {
      showBrowserToast({ text: errorText(error), color: toastPalette.red });
      return false;
    } finally {
      unawaited(this.load, "storage");
    }
  }

  /**
   * Removes deleted entries from the list at once, before the engine has deleted them. If the row disappeared later, a
   * second tap could delete the next row, which moves into its place.
   */
  private _hideDeletedEntries(
    remainingEntries: Partial<
      Pick<WebPageStorageState, "cookies" | "localAndSessionItems" | "httpAuthLoginsOfAllSites">
    >,
  ) {
    // Discards the results of a running load, which may still contain the deleted entries.
    this.#loadCount++;
    Object.assign(this, remainingEntries);
  }

  private get _urlOrThrow(): string {
    if (!this.url) throw new Error("This page can't keep anything");
    return this.url;
  }

  addCookie(cookie: Cookie) {
    return this._changeAndReload(async () => platform().webViews.setCookie(this._urlOrThrow, cookie));
  }
  /** Changes a cookie's value and expiry, and keeps its other attributes. */
  changeCookieValueAndExpiry(cookie: Cookie, change: Pick<Cookie, "value" | "expiresMs">) {
    // Omits a domain without a leading dot: setting it explicitly would create another cookie that is also valid for
    // subdomains.
    const domain = cookie.domain?.startsWith(".") ? cookie.domain : undefined;
    return this.addCookie({ ...cookie, ...change, domain });
  }
  deleteGivenCookies(cookies: readonly Cookie[]) {
    this._hideDeletedEntries({ cookies: this.cookies?.filter((one) => !cookies.includes(one)) });
    return this._changeAndReload(() =>
      Promise.all(
        cookies.map(async ({ name, domain, path = "/", partition }) =>
          platform().webViews.deleteCookie(this._urlOrThrow, name, domain, path, partition),
        ),
      ),
    );
  }

  setItem(kind: LocalOrSession, key: string, value: string) {
    return this._changeAndReload(async () => this.#page.controller?.view.setStorageItem(kind, key, value));
  }
  removeItem(kind: LocalOrSession, key: string) {
    this._hideDeletedEntries({
      localAndSessionItems: {
        ...this.localAndSessionItems,
        [kind]: this.localAndSessionItems[kind]?.filter((one) => one.key !== key),
      },
    });
    return this._changeAndReload(async () => this.#page.controller?.view.removeStorageItem(kind, key));
  }
  deleteNonCookieData() {
    return this._changeAndReload(async () => this.#page.controller?.view.deleteCurrentSiteNonCookieData());
  }

  deleteGivenHttpAuthLogins(logins: readonly HttpAuthLogin[]) {
    this._hideDeletedEntries({
      httpAuthLoginsOfAllSites: this.httpAuthLoginsOfAllSites?.filter((one) => !logins.includes(one)),
    });
    return this._changeAndReload(() =>
      platform().webViews.deleteGivenHttpAuthLogins(logins.map(({ host, realm }) => ({ host, realm }))),
    );
  }
}
