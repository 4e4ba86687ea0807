import { findCreatedInstance } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { errorText, log } from "../../utils/log.ts";
import { isOnGameSite } from "./game_address.ts";
import { viewHandlersById } from "./view_handlers.ts";

/** Deletes the saved login session of the game's website, so that the next start of the app doesn't use it. */
export async function deleteSavedSession() {
  await Promise.all([platform().webViews.deleteStoredGameSessionCopy(), prefs.setWebViewSessionCookie("")]);
}

/** Logs the browser out of the game's website, and reloads the open pages of the game. */
export async function logOutOfGameSite() {
  const { webViews } = platform();
  await webViews.endAndForgetGameSession();
  findCreatedInstance("WebViewProvider")?.reloadGamePages();
  // Also reloads web pages that an earlier run of the client left open in the host.
  const leftoverViews = (await webViews.getViewIds()).filter((view) => !viewHandlersById.has(view));
  for (const view of leftoverViews) if (isOnGameSite((await webViews.getUrl(view)) ?? "")) await webViews.reload(view);
}

/** Logs the user in to the game's website with the saved session. Without one, the user has to log in by hand. */
export async function restoreSession() {
  try {
    // Loads the unencrypted session cookie that old settings and backups contain.
    const unencryptedCookie = await prefs.getWebViewSessionCookie();
    await platform().webViews.restoreGameSession(unencryptedCookie);
    if (unencryptedCookie !== "") await prefs.setWebViewSessionCookie("");
  } catch (error) {
    log(`The session cookie can't be restored: ${errorText(error)}`);
  }
}
