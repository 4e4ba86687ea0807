import { the } from "../../../config/registry.ts";
import { pause } from "../../../utils/pause.ts";

/** Shows a tab's developer tools, and again each time that the player has looked at the page without them. */
export async function openDevTools(tabUid: string) {
  const browser = the("WebViewProvider");
  let initialTab = 0;
  while (browser.getTabByUid(tabUid) && browser.isOnScreen) {
    const wish = await the("Navigation").ask("DevToolsMainPage", { tabUid, initialTab });
    if (!wish) return;
    initialTab = wish.tab;
    await pause(wish.seconds);
  }
}
