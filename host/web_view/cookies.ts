import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { Cookie } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { readIfThere, replaceFile } from "../files/atomic.ts";
import type { Chromium } from "./chromium.ts";
import type { Result } from "./protocol.ts";

type Kept = Result<"Storage.getCookies">["cookies"];

const everyMs = 2000;

const copyIn = (folder: string) => join(folder, "host", "cookies.json");
const isWithin = (name: string, domain: string) => `.${name}`.endsWith(`.${domain.replace(/^\./, "")}`);

/**
 * Keeps a copy of the cookies in a file. Chromium saves them only after half a minute, and not at all when it is
 * killed. The secure store isn't suitable, as it remembers every value for the log filter, and cookies change all day.
 */
export class CookieCopy {
  private readonly _path: string;
  private readonly _chromium: Chromium;
  private _last = "";
  private _timer: NodeJS.Timeout | undefined;

  constructor(folder: string, chromium: Chromium) {
    this._path = copyIn(folder);
    this._chromium = chromium;
  }

  async restore() {
    const { browser } = this._chromium;
    const bytes = await readIfThere(this._path);
    if (bytes) {
      try {
        const cookies = JSON.parse(Buffer.from(bytes).toString("utf8")) as Kept;
        // Removes cookies that the user deleted just before a crash, and that Chromium's profile still has.
        await browser.send("Storage.clearCookies");
        await browser.send("Storage.setCookies", { cookies });
      } catch {
        log("The copy of the cookies couldn't be used", "browser");
      }
    }
    this._timer = setInterval(() => unawaited(this.save(), "cookies"), everyMs);
    this._timer.unref();
  }

  async save() {
    const { cookies } = await this._chromium.browser.send("Storage.getCookies");
    const text = JSON.stringify(cookies);
    if (text === this._last) return;
    this._last = text;
    await replaceFile(this._path, text);
  }

  stop() {
    clearInterval(this._timer);
  }
}

/** Deletes a site's cookie from the copy, which the engine reads at its next start. */
export async function deleteFromCopy(folder: string, name: string, { hostname }: URL) {
  const path = copyIn(folder);
  const bytes = await readIfThere(path);
  if (!bytes) return;
  const cookies = JSON.parse(Buffer.from(bytes).toString("utf8")) as Kept;
  const left = cookies.filter((cookie) => cookie.name !== name || !isWithin(hostname, cookie.domain));
  await replaceFile(path, JSON.stringify(left));
}

/**
 * Whether a partitioned cookie belongs to this very site. The engine lists such cookies only for a page of the site.
 */
function isOwnPartOf(url: URL, { partitionKey, domain, path, secure }: Kept[number]): boolean {
  if (!partitionKey || partitionKey.hasCrossSiteAncestor) return false;
  const site = new URL(partitionKey.topLevelSite);
  const isHere = domain.startsWith(".") ? isWithin(url.hostname, domain) : url.hostname === domain;
  const isBelow = `${url.pathname}/`.startsWith(path.endsWith("/") ? path : `${path}/`);
  return (
    site.protocol === url.protocol &&
    isWithin(url.hostname, site.hostname) &&
    isHere &&
    isBelow &&
    (!secure || isSafe(url))
  );
}
const isSafe = ({ protocol }: URL) => protocol === "https:";

export async function cookiesOf({ helperSession: helper, browser }: Chromium, url: string): Promise<Cookie[]> {
  const [open, all] = await Promise.all([
    helper.send("Network.getCookies", { urls: [url] }),
    browser.send("Storage.getCookies"),
  ]);
  const cookies = [...open.cookies, ...all.cookies.filter((cookie) => isOwnPartOf(new URL(url), cookie))];
  return cookies.map(({ name, value, domain, path, expires, session, secure, httpOnly, ...rest }) => ({
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    ...(session ? {} : { expiresMs: Math.round(expires * 1000) }),
    ...(rest.sameSite ? { sameSite: rest.sameSite } : {}),
    ...(rest.priority === "Medium" ? {} : { priority: rest.priority }),
    ...(rest.partitionKey ? { partition: rest.partitionKey } : {}),
  }));
}

export async function setCookie(chromium: Chromium, url: string, { expiresMs, partition, ...cookie }: Cookie) {
  const { hostname } = new URL(url);
  // Checks what Chromium doesn't: it would set cookies of any site, and treat an expired cookie as a deletion.
  if (cookie.domain && !isWithin(hostname, cookie.domain.toLowerCase()))
    throw new PlatformError("refused", `${hostname} can't have cookies for ${cookie.domain}`);
  if (expiresMs !== undefined && expiresMs <= Date.now())
    throw new PlatformError("refused", "A cookie can't end in the past");
  const expires = expiresMs === undefined ? undefined : expiresMs / 1000;
  // Ignores errors, as Chromium drops most invalid cookies without one. The check below finds both.
  await chromium.helperSession
    .send("Network.setCookie", { url, ...cookie, expires, partitionKey: partition })
    .catch(() => undefined);
  const { cookies } = await chromium.browser.send("Storage.getCookies");
  if (!cookies.some(({ name, value }) => name === cookie.name && value === cookie.value))
    throw new PlatformError("refused", "The browser doesn't take this cookie");
}

/** Deletes a cookie. A partitioned cookie of the same name is a different one. */
export async function deleteCookie({ helperSession: helper }: Chromium, url: string, cookie: Omit<Cookie, "value">) {
  const { name, domain, path, partition } = cookie;
  await helper.send("Network.deleteCookies", { url, name, domain, path, partitionKey: partition });
}
