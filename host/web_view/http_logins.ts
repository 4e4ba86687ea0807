import type { HttpAuthLogin } from "../../src/platform/web_views.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";

type LoginRealm = Pick<HttpAuthLogin, "host" | "realm">;

const getLoginKey = ({ host, realm }: LoginRealm) => `${host} ${realm}`;

/**
 * The user's logins for sites that use HTTP authentication. Chromium keeps a login until the site refuses one or
 * Chromium ends. To delete a login, the next request to its host therefore carries a dummy one.
 */
export class HttpLoginStore {
  private readonly _loginsByKey = new Map<string, HttpAuthLogin>();
  private readonly _awaitedLoginsByKey = new Map<string, PromiseWithResolvers<HttpAuthLogin>>();
  /** Logins that the user has deleted, but Chromium still has. */
  private readonly _deletedLoginsInChromium = new Map<string, LoginRealm>();
  /** Keys of stored logins that Chromium has lost together with a deleted login for the same host. */
  private readonly _keysLostByChromium = new Set<string>();
  /** Ids of running requests that carry a dummy login. */
  private readonly _requestIdsWithDummyLogin = new Set<string>();
  /** URLs that are requested again because a dummy login was refused. The new request carries no dummy login. */
  private readonly _urlsRetriedWithoutDummyLogin = new Set<string>();

  get allLogins(): HttpAuthLogin[] {
    return [...this._loginsByKey.values()];
  }

  addLogin(login: HttpAuthLogin) {
    keepOutOfLogs(login.password);
    const loginKey = getLoginKey(login);
    this._loginsByKey.set(loginKey, login);
    this._awaitedLoginsByKey.get(loginKey)?.resolve(login);
    this._awaitedLoginsByKey.delete(loginKey);
  }

  /** Resolves when the user next enters a login for this site. */
  waitForLogin(loginRealm: LoginRealm): Promise<HttpAuthLogin> {
    const loginKey = getLoginKey(loginRealm);
    const awaitedLogin = this._awaitedLoginsByKey.get(loginKey) ?? Promise.withResolvers<HttpAuthLogin>();
    this._awaitedLoginsByKey.set(loginKey, awaitedLogin);
    return awaitedLogin.promise;
  }

  /**
   * Returns the stored login if only Chromium has lost it. Otherwise the site has refused the login, which is deleted.
   */
  getLoginOrDeleteIfRefused(loginRealm: LoginRealm): HttpAuthLogin | undefined {
    const loginKey = getLoginKey(loginRealm);
    const login = this._keysLostByChromium.delete(loginKey) ? this._loginsByKey.get(loginKey) : undefined;
    if (!login) this._loginsByKey.delete(loginKey);
    return login;
  }

  deleteGivenLogins(loginRealms: readonly LoginRealm[]) {
    for (const loginRealm of loginRealms) {
      this._loginsByKey.delete(getLoginKey(loginRealm));
      this._keysLostByChromium.delete(getLoginKey(loginRealm));
      this._deletedLoginsInChromium.set(getLoginKey(loginRealm), loginRealm);
    }
  }

  /**
   * Returns request headers with a dummy login if the user has deleted a login for this host. Undefined: the request
   * stays as it is.
   */
  buildDummyLoginHeadersAfterDeletion(requestId: string, url: string, headers: Record<string, string>) {
    const { host } = new URL(url);
    if (
      this._urlsRetriedWithoutDummyLogin.delete(url) ||
      ![...this._deletedLoginsInChromium.values()].some((loginRealm) => loginRealm.host === host)
    )
      return undefined;
    this._requestIdsWithDummyLogin.add(requestId);
    return Object.entries({ ...headers, Authorization: "Basic Og==" }).map(([name, value]) => ({ name, value }));
  }
  /**
   * Handles a site's refusal of the dummy login that this request carried. Chromium then has no login for the site any
   * more. Returns false if the request carried none.
   */
  checkAndRecordDummyLoginRefusal(requestId: string, loginRealm: LoginRealm): boolean {
    if (!this._requestIdsWithDummyLogin.has(requestId)) return false;
    const loginKey = getLoginKey(loginRealm);
    if (!this._deletedLoginsInChromium.delete(loginKey) && this._loginsByKey.has(loginKey))
      this._keysLostByChromium.add(loginKey);
    return true;
  }
  /**
   * Returns whether a page failed to load only because of the dummy login, and has to be requested again. The repeated
   * request then carries no dummy login.
   */
  needsRetryWithoutDummyLogin(requestId: string, url: string, status: number | undefined): boolean {
    const isRefused = this._requestIdsWithDummyLogin.delete(requestId) && status === 401;
    if (isRefused) this._urlsRetriedWithoutDummyLogin.add(url);
    return isRefused;
  }
}
