import type { SiteLogin } from "../../src/platform/web_views.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";

type Space = Pick<SiteLogin, "host" | "realm">;

const nameOf = ({ host, realm }: Space) => `${host} ${realm}`;

/**
 * What the player gave sites that ask for a login themselves. Chromium keeps it as long as it runs, and lets go of a login
 * only when the site refuses one. So a host that is to be forgotten is shown a wrong one first.
 */
export class Logins {
  private readonly _known = new Map<string, SiteLogin>();
  /** Chromium still has a login there that the player wants gone. */
  private readonly _stale = new Map<string, Space>();
  /** Chromium has lost these along with another one of their host. */
  private readonly _lost = new Set<string>();
  private readonly _spoiled = new Set<string>();
  /** Addresses that are asked for once more, as they are. */
  private readonly _again = new Set<string>();

  get known(): SiteLogin[] {
    return [...this._known.values()];
  }

  keep(login: SiteLogin) {
    keepOutOfLogs(login.password);
    this._known.set(nameOf(login), login);
  }

  /** The site asks. What it was given before was wrong, unless only Chromium had lost it. */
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

  /** The headers for a request that shows its host a wrong login; undefined: it can go as it is. */
  spoil(requestId: string, url: string, headers: Record<string, string>) {
    const { host } = new URL(url);
    if (this._again.delete(url) || ![...this._stale.values()].some((space) => space.host === host)) return undefined;
    this._spoiled.add(requestId);
    return Object.entries({ ...headers, Authorization: "Basic Og==" }).map(([name, value]) => ({ name, value }));
  }
  /** True: what the site refuses is that wrong login, and Chromium now has none for it. */
  isSpoiled(requestId: string, space: Space): boolean {
    if (!this._spoiled.has(requestId)) return false;
    const name = nameOf(space);
    if (!this._stale.delete(name) && this._known.has(name)) this._lost.add(name);
    return true;
  }
  /** The answer is there. True: only the wrong login kept the page from coming. */
  settle(requestId: string, url: string, status: number | undefined): boolean {
    const isRefused = this._spoiled.delete(requestId) && status === 401;
    if (isRefused) this._again.add(url);
    return isRefused;
  }
}
