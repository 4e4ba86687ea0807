import { find, the } from "../../../config/registry.ts";

/** Height of the tab bar in pixels. The bar lies over the web pages, which leave room for it. */
export const tabBarHeight = 40;
/** Height in pixels of the tab's own bar in the bottom-bar style. */
export const bottomBarHeight = 38;
/** Height in pixels of the tab's title bar in the default style. */
const titleBarHeight = 50;
/** Height in pixels of the part of the app that stays visible below the browser in the dialog style. */
const appHeightBelowBrowser = 49;

/** Returns the height in pixels of the browser's bars at the bottom of the screen. */
export function getBottomBarsHeight(): number {
  const browser = find("WebViewProvider");
  if (!browser?.isBrowserOnScreen) return 0;
  const { appBarTop, useTabsFullBrowser } = the("SettingsProvider");
  const tabBarSpace = useTabsFullBrowser && !browser.hideTabs ? tabBarHeight : 0;
  if (browser.currentUiMode === "fullScreen") return tabBarSpace;
  if (!browser.bottomBarStyleEnabled) return tabBarSpace + (appBarTop ? 0 : titleBarHeight);
  return tabBarSpace + bottomBarHeight + (browser.bottomBarStyleType === 2 ? appHeightBelowBrowser : 0);
}
