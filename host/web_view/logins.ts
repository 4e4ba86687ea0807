import type { SiteLogin } from "../../src/platform/web_views.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";

type LoginArea = Pick<SiteLogin, "host" | "realm">;

const getKey = ({ host, realm }: LoginArea) => `${host} ${realm}`;

/**
 * The user's logins for sites that use HTTP authentication. Chromium keeps a login until the site refuses one or
 * Chromium ends. To delete a login, the next request to its host therefore carries a wrong one.
 */
export class Logins {
  private readonly _loginsByKey = new Map<string, SiteLogin>();
  /** Logins that the user has deleted, but Chromium still has. */
  private readonly _deletedLogins = new Map<string, LoginArea>();
  /** Logins that Chromium has dropped together with a deleted one of the same host. */
  private readonly _droppedKeys = new Set<string>();
  private readonly _wrongLoginRequests = new Set<string>();
  /** URLs that are requested a second time, without a wrong login. */
  private readonly _repeatedUrls = new Set<string>();

  get all(): SiteLogin[] {
    return [...this._loginsByKey.values()];
  }

  add(login: SiteLogin) {
    keepOutOfLogs(login.password);
    this._loginsByKey.set(getKey(login), login);
  }

  /**
   * Returns the stored login if only Chromium has lost it. Otherwise the site has refused the login, which is deleted.
   */
  takeDropped(space: LoginArea): SiteLogin | undefined {
    const name = getKey(space);
    const login = this._droppedKeys.delete(name) ? this._loginsByKey.get(name) : undefined;
    if (!login) this._loginsByKey.delete(name);
    return login;
  }

  delete(spaces: readonly LoginArea[]) {
    for (const space of spaces) {
      this._loginsByKey.delete(getKey(space));
      this._droppedKeys.delete(getKey(space));
      this._deletedLogins.set(getKey(space), space);
    }
  }

  /**
   * Returns request headers with a wrong login if the user has deleted a login for this host. Undefined: the request
   * stays as it is.
   */
  addWrongLogin(requestId: string, url: string, headers: Record<string, string>) {
    const { host } = new URL(url);
    if (this._repeatedUrls.delete(url) || ![...this._deletedLogins.values()].some((space) => space.host === host))
      return undefined;
    this._wrongLoginRequests.add(requestId);
    return Object.entries({ ...headers, Authorization: "Basic Og==" }).map(([name, value]) => ({ name, value }));
  }
  /** Whether the site has refused the wrong login of this request. Chromium then has no login for the site any more. */
  isWrongLoginRefused(requestId: string, space: LoginArea): boolean {
    if (!this._wrongLoginRequests.has(requestId)) return false;
    const name = getKey(space);
    if (!this._deletedLogins.delete(name) && this._loginsByKey.has(name)) this._droppedKeys.add(name);
    return true;
  }
  /** Returns whether a page failed to load only because of the wrong login, and has to be requested again. */
  mustRepeatPage(requestId: string, url: string, status: number | undefined): boolean {
    const isRefused = this._wrongLoginRequests.delete(requestId) && status === 401;
    if (isRefused) this._repeatedUrls.add(url);
    return isRefused;
  }
}
