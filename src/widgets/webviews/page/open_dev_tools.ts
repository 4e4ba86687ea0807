import { the } from "../../../config/registry.ts";
import { pause } from "../../../utils/pause.ts";
import type { ToolPage } from "./page_module.ts";

/** Shows the developer tools, and again each time that the player has looked at the page without them. */
export async function openDevTools(page: ToolPage & { readonly isMounted: boolean }) {
  let initialTab = 0;
  while (page.isMounted && the("WebViewProvider").isOnScreen) {
    const wish = await the("Navigation").ask("DevToolsMainPage", { page, initialTab });
    if (!wish) return;
    initialTab = wish.tab;
    await pause(wish.seconds);
  }
}
