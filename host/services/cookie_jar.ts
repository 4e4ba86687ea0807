/** Keeps cookies in memory, separately for each host name. */
export class CookieJar {
  private readonly _cookiesByHost = new Map<string, Map<string, string>>();

  /** Returns the value of the "cookie" header for this host, or undefined. */
  getCookieHeader(host: string): string | undefined {
    const cookies = this._cookiesByHost.get(host);
    return cookies?.size ? [...cookies].map(([name, value]) => `${name}=${value}`).join("; ") : undefined;
  }

  /** Stores the cookie from a "set-cookie" header, or deletes the cookie if the header says that it has expired. */
  storeCookie(host: string, cookie: string) {
    const [, name, value = ""] = /^\s*([^=;]+?)\s*=\s*([^;]*?)\s*(?:;|$)/.exec(cookie) ?? [];
    if (!name) return;
    const cookies = this._cookiesByHost.get(host) ?? new Map<string, string>();
    this._cookiesByHost.set(host, cookies);
    const maxAge = /;\s*max-age=(-?\d+)/i.exec(cookie)?.[1];
    const expiryText = /;\s*expires=([^;]+)/i.exec(cookie)?.[1];
    const isExpired = maxAge === undefined ? expiryText && Date.parse(expiryText) <= Date.now() : Number(maxAge) <= 0;
    if (isExpired) cookies.delete(name);
    else cookies.set(name, value);
  }
}
