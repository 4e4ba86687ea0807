import { mdiArrowLeft, mdiArrowRight, mdiClose, mdiDeleteForeverOutline, mdiHome, mdiRefresh, mdiTab } from "@mdi/js";
import { the } from "../../../config/registry.ts";
import type { WebviewFabAction } from "../../../models/browser/webview_fab_action.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { toggleMenu } from "../screen/tab_bar_menu.tsx";
import { showLockedTabWarning } from "../screen/tab_lock.ts";

export const fabActionIconsAndLabels: Record<WebviewFabAction, { icon: string; label: string }> = {
  home: { icon: mdiHome, label: "Home" },
  back: { icon: mdiArrowLeft, label: "Back" },
  forward: { icon: mdiArrowRight, label: "Forward" },
  reload: { icon: mdiRefresh, label: "Reload" },
  openTabsMenu: { icon: mdiTab, label: "Tab menu" },
  closeCurrentTab: { icon: mdiDeleteForeverOutline, label: "Close tab" },
  closeBrowser: { icon: mdiClose, label: "Close browser" },
};

const getWebViewProvider = () => the("WebViewProvider");

/** The actions of the browser's floating button. */
export const FabSettings = {
  /** The chosen actions, in the order of their slots. */
  get actions(): WebviewFabAction[] {
    const { fabButtonCount, fabButtonActions } = getWebViewProvider();
    return fabButtonActions.slice(0, fabButtonCount);
  },

  /** Returns the function that runs an action, or `undefined` if the action isn't available now. */
  getCallbackForAction(action: WebviewFabAction): (() => void) | undefined {
    const { currentUiMode, hideTabs, webViewSplitActive } = getWebViewProvider();
    switch (action) {
      case "home":
        return () => getWebViewProvider().loadCurrentTabUrl(getGameUrl(""));
      case "back":
        return () => getWebViewProvider().tryGoBack();
      case "forward":
        return () => getWebViewProvider().tryGoForward();
      case "reload":
        return () => getWebViewProvider().reloadFromOutside();
      case "openTabsMenu":
        // Offers the menu only while the tab bar is visible, as the menu opens above the tab's button.
        if (!the("SettingsProvider").useTabsFullBrowser || (hideTabs && currentUiMode === "window")) return undefined;
        return () => toggleMenu(getWebViewProvider().currentTab);
      case "closeCurrentTab":
        return FabSettings.closeCurrentTab;
      case "closeBrowser":
        return webViewSplitActive ? undefined : () => getWebViewProvider().closeWebViewFromOutside();
    }
  },

  closeCurrentTab() {
    const position = getWebViewProvider().currentTab;
    const tab = getWebViewProvider().tabList[position];
    if (tab?.isLocked) showLockedTabWarning(tab);
    else getWebViewProvider().removeTab({ position });
  },
};
