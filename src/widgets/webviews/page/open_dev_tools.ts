import { the } from "../../../config/registry.ts";
import { pauseForSeconds } from "../../../utils/pause.ts";

/**
 * Opens a tab's developer tools. When the user hides them for some seconds to look at the web page, they open again
 * afterwards.
 */
export async function openDevTools(tabUid: string) {
  const browser = the("WebViewProvider");
  let initialTabIndex = 0;
  while (browser.getTabByUid(tabUid) && browser.isBrowserOnScreen) {
    const hideRequest = await the("Navigation").openDialog("DevToolsMainPage", { tabUid, initialTabIndex });
    if (!hideRequest) return;
    initialTabIndex = hideRequest.selectedTabIndex;
    await pauseForSeconds(hideRequest.hideDurationSeconds);
  }
}
