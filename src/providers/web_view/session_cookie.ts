import { findMade } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText, log } from "../../utils/log.ts";
import { isOnGameSite } from "./game_address.ts";
import { isInUse } from "./web_view_controller.ts";

/** The next start doesn't log in with it. */
export async function forgetSession() {
  await Promise.all([platform().webViews.forgetSession(), prefs.setWebViewSessionCookie("")]);
}

/** Logs the browser out of the game's website. What is open there no longer shows whose session it was. */
export async function endSession() {
  const { webViews } = platform();
  await webViews.endSession();
  findMade("WebViewProvider")?.forgetGamePages();
  // Those that an earlier page of the app left in the host are taken up as they are once the browser opens.
  const left = (await webViews.list()).filter((view) => !isInUse(view));
  for (const view of left) if (isOnGameSite((await webViews.url(view)) ?? "")) await webViews.reload(view);
}

/** Logs the player back in to the game's website with the cookie of the last session. Without it they log in by hand. */
export async function restoreSession() {
  try {
    // An older file or backup holds it in clear.
    const inClear = await prefs.getWebViewSessionCookie();
    await platform().webViews.restoreSession(inClear);
    if (inClear !== "") await prefs.setWebViewSessionCookie("");
  } catch (error) {
    log(`The session cookie can't be restored: ${errorText(error)}`);
  }
}
