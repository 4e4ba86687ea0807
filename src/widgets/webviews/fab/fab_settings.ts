import { mdiArrowLeft, mdiArrowRight, mdiClose, mdiDeleteForeverOutline, mdiHome, mdiRefresh, mdiTab } from "@mdi/js";
import { the } from "../../../config/registry.ts";
import type { WebviewFabAction } from "../../../models/browser/webview_fab_action.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { toggleMenu } from "../screen/quick_menu.tsx";
import { showLockedTabWarning } from "../screen/tab_lock.ts";

export const fabActionIcons: Record<WebviewFabAction, { icon: string; label: string }> = {
  home: { icon: mdiHome, label: "Home" },
  back: { icon: mdiArrowLeft, label: "Back" },
  forward: { icon: mdiArrowRight, label: "Forward" },
  reload: { icon: mdiRefresh, label: "Reload" },
  openTabsMenu: { icon: mdiTab, label: "Tab menu" },
  closeCurrentTab: { icon: mdiDeleteForeverOutline, label: "Close tab" },
  closeBrowser: { icon: mdiClose, label: "Close browser" },
};

const getBrowser = () => the("WebViewProvider");

/** The actions of the browser's floating button. */
export const FabSettings = {
  /** The chosen actions, in the order of their slots. */
  get actions(): WebviewFabAction[] {
    const { fabButtonCount, fabButtonActions } = getBrowser();
    return fabButtonActions.slice(0, fabButtonCount);
  },

  /** Returns the function that runs an action, or `undefined` if the action isn't available now. */
  getCallbackForAction(action: WebviewFabAction): (() => void) | undefined {
    const { currentUiMode, hideTabs, webViewSplitActive } = getBrowser();
    switch (action) {
      case "home":
        return () => getBrowser().loadCurrentTabUrl(gameUrl(""));
      case "back":
        return () => getBrowser().tryGoBack();
      case "forward":
        return () => getBrowser().tryGoForward();
      case "reload":
        return () => getBrowser().reloadFromOutside();
      case "openTabsMenu":
        // Offers the menu only while the tab bar is visible, as the menu opens above the tab's button.
        if (!the("SettingsProvider").useTabsFullBrowser || (hideTabs && currentUiMode === "window")) return undefined;
        return () => toggleMenu(getBrowser().currentTab);
      case "closeCurrentTab":
        return FabSettings.closeCurrentTab;
      case "closeBrowser":
        return webViewSplitActive ? undefined : () => getBrowser().closeWebViewFromOutside();
    }
  },

  closeCurrentTab() {
    const position = getBrowser().currentTab;
    const tab = getBrowser().tabList[position];
    if (tab?.isLocked) showLockedTabWarning(tab);
    else getBrowser().removeTab({ position });
  },
};
