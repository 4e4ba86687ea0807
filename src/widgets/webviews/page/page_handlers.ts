import { the } from "../../../config/registry.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** What pages and the player's scripts may call, in the order in which it is offered. */
export function addPageHandlers(page: WebViewFullState, controller: WebViewController) {
  const { tabUid } = page.widget;
  controller.addHandler("KUVO_getTabState", () => ({
    uid: tabUid,
    isActiveTab: the("WebViewProvider").isTabUidActive(tabUid),
    isWebViewVisible: the("WebViewProvider").browserShowInForeground,
  }));
}
