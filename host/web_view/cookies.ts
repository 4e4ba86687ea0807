import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { Cookie } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { readFileBytesIfExists, replaceFileOrRetryLater } from "../files/atomic_files.ts";
import type { Chromium } from "./chromium.ts";
import type { CommandResult } from "./protocol.ts";

type EngineCookieList = CommandResult<"Storage.getCookies">["cookies"];

const saveIntervalMs = 2000;

const getBackupPath = (folder: string) => join(folder, "host", "cookies.json");
const isInDomain = (hostname: string, domain: string) => `.${hostname}`.endsWith(`.${domain.replace(/^\./, "")}`);

/**
 * Keeps a backup of the cookies in a file. Chromium saves them only after half a minute, and not at all when it is
 * killed. The secret store isn't suitable, as it remembers every value for the log filter, and cookies change all day.
 */
export class CookieBackup {
  private readonly _path: string;
  private readonly _chromium: Chromium;
  private _lastSavedText = "";
  private _regularSaveTimer: NodeJS.Timeout | undefined;

  constructor(folder: string, chromium: Chromium) {
    this._path = getBackupPath(folder);
    this._chromium = chromium;
  }

  async restoreAndStartSaving() {
    const { browserSession } = this._chromium;
    const bytes = await readFileBytesIfExists(this._path);
    if (bytes) {
      try {
        const cookies = JSON.parse(Buffer.from(bytes).toString("utf8")) as EngineCookieList;
        // Removes cookies that the user deleted just before a crash, and that Chromium's profile still has.
        await browserSession.send("Storage.clearCookies");
        await browserSession.send("Storage.setCookies", { cookies });
      } catch {
        log("The backup of the cookies couldn't be used", "browser");
      }
    }
    this._regularSaveTimer = setInterval(() => unawaited(this.save(), "cookies"), saveIntervalMs);
    this._regularSaveTimer.unref();
  }

  async save() {
    const { cookies } = await this._chromium.browserSession.send("Storage.getCookies");
    const text = JSON.stringify(cookies);
    if (text === this._lastSavedText) return;
    this._lastSavedText = text;
    await replaceFileOrRetryLater(this._path, text);
  }

  stopSaving() {
    clearInterval(this._regularSaveTimer);
  }
}

/** Deletes a site's cookie from the backup, which the engine loads at its next start. */
export async function deleteCookieFromBackup(folder: string, name: string, { hostname }: URL) {
  const path = getBackupPath(folder);
  const bytes = await readFileBytesIfExists(path);
  if (!bytes) return;
  const cookies = JSON.parse(Buffer.from(bytes).toString("utf8")) as EngineCookieList;
  const remainingCookies = cookies.filter((cookie) => cookie.name !== name || !isInDomain(hostname, cookie.domain));
  await replaceFileOrRetryLater(path, JSON.stringify(remainingCookies));
}

/**
 * Whether a partitioned cookie belongs to this very site. The engine lists such cookies only for a page of the site.
 */
function isPartitionedForSite(url: URL, { partitionKey, domain, path, secure }: EngineCookieList[number]): boolean {
  if (!partitionKey || partitionKey.hasCrossSiteAncestor) return false;
  const partitionUrl = new URL(partitionKey.topLevelSite);
  const matchesHost = domain.startsWith(".") ? isInDomain(url.hostname, domain) : url.hostname === domain;
  const matchesPath = `${url.pathname}/`.startsWith(path.endsWith("/") ? path : `${path}/`);
  return (
    partitionUrl.protocol === url.protocol &&
    isInDomain(url.hostname, partitionUrl.hostname) &&
    matchesHost &&
    matchesPath &&
    (!secure || isHttpsUrl(url))
  );
}
const isHttpsUrl = ({ protocol }: URL) => protocol === "https:";

export async function getCookies({ helperSession, browserSession }: Chromium, url: string): Promise<Cookie[]> {
  const [pageCookies, allCookies] = await Promise.all([
    helperSession.send("Network.getCookies", { urls: [url] }),
    browserSession.send("Storage.getCookies"),
  ]);
  const cookies = [
    ...pageCookies.cookies,
    ...allCookies.cookies.filter((cookie) => isPartitionedForSite(new URL(url), cookie)),
  ];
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
  if (cookie.domain && !isInDomain(hostname, cookie.domain.toLowerCase()))
    throw new PlatformError("refused", `${hostname} can't have cookies for ${cookie.domain}`);
  if (expiresMs !== undefined && expiresMs <= Date.now())
    throw new PlatformError("refused", "A cookie can't end in the past");
  const expiresSeconds = expiresMs === undefined ? undefined : expiresMs / 1000;
  // Ignores errors, as Chromium drops most invalid cookies without one. The check below finds both.
  await chromium.helperSession
    .send("Network.setCookie", { url, ...cookie, expires: expiresSeconds, partitionKey: partition })
    .catch(() => undefined);
  const { cookies } = await chromium.browserSession.send("Storage.getCookies");
  if (!cookies.some(({ name, value }) => name === cookie.name && value === cookie.value))
    throw new PlatformError("refused", "The browser doesn't take this cookie");
}

/** Deletes a cookie. A partitioned cookie of the same name is a different one. */
export async function deleteCookie({ helperSession }: Chromium, url: string, cookie: Omit<Cookie, "value">) {
  const { name, domain, path, partition } = cookie;
  await helperSession.send("Network.deleteCookies", { url, name, domain, path, partitionKey: partition });
}
