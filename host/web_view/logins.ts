import type { SiteLogin } from "../../src/platform/web_views.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";

type Space = Pick<SiteLogin, "host" | "realm">;

const nameOf = ({ host, realm }: Space) => `${host} ${realm}`;

/**
 * The user's logins for sites that use HTTP authentication. Chromium keeps a login until the site refuses one or
 * Chromium ends. To delete a login, the next request to its host therefore carries a wrong one.
 */
export class Logins {
  private readonly _known = new Map<string, SiteLogin>();
  /** Logins that the user has deleted, but Chromium still has. */
  private readonly _stale = new Map<string, Space>();
  /** Logins that Chromium has dropped together with a deleted one of the same host. */
  private readonly _lost = new Set<string>();
  private readonly _spoiled = new Set<string>();
  /** URLs that are requested a second time, without a wrong login. */
  private readonly _again = new Set<string>();

  get known(): SiteLogin[] {
    return [...this._known.values()];
  }

  keep(login: SiteLogin) {
    keepOutOfLogs(login.password);
    this._known.set(nameOf(login), login);
  }

  /**
   * Returns the stored login if only Chromium has lost it. Otherwise the site has refused the login, which is deleted.
   */
  take(space: Space): SiteLogin | undefined {
    const name = nameOf(space);
    const login = this._lost.delete(name) ? this._known.get(name) : undefined;
    if (!login) this._known.delete(name);
    return login;
  }

  forget(spaces: readonly Space[]) {
    for (const space of spaces) {
      this._known.delete(nameOf(space));
      this._lost.delete(nameOf(space));
      this._stale.set(nameOf(space), space);
    }
  }

  /**
   * Returns request headers with a wrong login if the user has deleted a login for this host. Undefined: the request
   * stays as it is.
   */
  spoil(requestId: string, url: string, headers: Record<string, string>) {
    const { host } = new URL(url);
    if (this._again.delete(url) || ![...this._stale.values()].some((space) => space.host === host)) return undefined;
    this._spoiled.add(requestId);
    return Object.entries({ ...headers, Authorization: "Basic Og==" }).map(([name, value]) => ({ name, value }));
  }
  /** Whether the site has refused the wrong login of this request. Chromium then has no login for the site any more. */
  isSpoiled(requestId: string, space: Space): boolean {
    if (!this._spoiled.has(requestId)) return false;
    const name = nameOf(space);
    if (!this._stale.delete(name) && this._known.has(name)) this._lost.add(name);
    return true;
  }
  /** Returns whether a page failed to load only because of the wrong login, and has to be requested again. */
  settle(requestId: string, url: string, status: number | undefined): boolean {
    const isRefused = this._spoiled.delete(requestId) && status === 401;
    if (isRefused) this._again.add(url);
    return isRefused;
  }
}
