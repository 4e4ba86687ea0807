import { the } from "../../../config/registry.ts";
import { hideChats } from "../../../providers/web_view/chat_scripts.ts";
import type { PageModule } from "./page_module.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** A page that hides the game's chat does so again whenever it loads, as soon as the chat is there. */
export function chatModule(page: WebViewFullState): PageModule {
  const hide = async () => {
    const browser = the("WebViewProvider");
    const wanted = (browser.chatRemovalEnabledGlobal && page.chatRemovalActive) || browser.fullScreenChatsRemoved;
    if (wanted) await page.runScript(hideChats);
  };
  return { onLoadStart: hide, onProgress: hide, onLoadStop: hide };
}
