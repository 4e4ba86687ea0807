import { join } from "node:path";
import type { Cookie } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { readIfThere, replaceFile } from "../files/atomic.ts";
import type { Chromium } from "./chromium.ts";
import type { Result } from "./protocol.ts";

type Kept = Result<"Storage.getCookies">["cookies"];

const everyMs = 2000;

/**
 * Chromium writes its cookies down after half a minute, and a killed one never. So the host keeps a copy, in a file of
 * its own: the secure store remembers all that it was ever given, to keep it out of the log, and these change all day.
 */
export class CookieCopy {
  private readonly _path: string;
  private readonly _chromium: Chromium;
  private _last = "";
  private _timer: NodeJS.Timeout | undefined;

  constructor(folder: string, chromium: Chromium) {
    this._path = join(folder, "host", "cookies.json");
    this._chromium = chromium;
  }

  async restore() {
    const { browser } = this._chromium;
    const bytes = await readIfThere(this._path);
    if (bytes) {
      try {
        const cookies = JSON.parse(Buffer.from(bytes).toString("utf8")) as Kept;
        // What the player deleted just before a crash must not come back from the profile.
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

export async function cookiesOf({ helper }: Chromium, url: string): Promise<Cookie[]> {
  const { cookies } = await helper.send("Network.getCookies", { urls: [url] });
  return cookies.map(({ name, value, domain, path, expires, session, secure, httpOnly, sameSite }) => ({
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    ...(session ? {} : { expiresMs: Math.round(expires * 1000) }),
    ...(sameSite ? { sameSite } : {}),
  }));
}

export async function setCookie({ helper }: Chromium, url: string, { expiresMs, ...cookie }: Cookie) {
  const expires = expiresMs === undefined ? undefined : expiresMs / 1000;
  await helper.send("Network.setCookie", { url, ...cookie, expires });
}
