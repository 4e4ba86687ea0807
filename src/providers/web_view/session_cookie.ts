import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";

const name = "PHPSESSID";

/** Logs the player back in to the game's website with the cookie of the last session. Without it they log in by hand. */
export async function restoreSession() {
  try {
    const value = await prefs.getWebViewSessionCookie();
    if (value === "") return;
    keepOutOfLogs(value);
    const { webViews, config } = platform();
    const site = config.gameSite;
    const cookies = await webViews.cookies(site);
    log(`Cookies: ${cookies.length}`);
    const old = cookies.filter((cookie) => cookie.name === name);
    for (const [place, { domain, path }] of old.entries()) {
      await webViews.deleteCookie(site, name, domain, path ?? "/");
      log(`Cleared ${name}: ${place}`);
    }
    // Scripts in the page have no business with the session, unless the game itself lets them read it.
    const { secure, httpOnly, sameSite } = old[0] ?? { secure: site.startsWith("https:"), httpOnly: true };
    const domain = new URL(site).hostname;
    await webViews.setCookie(site, { name, value, domain, path: "/", secure, httpOnly, sameSite });
    log("The session cookie was restored");
  } catch (error) {
    log(`The session cookie can't be restored: ${errorText(error)}`);
  }
}
