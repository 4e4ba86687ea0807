import { find, the } from "../../../config/registry.ts";

/** Height of the tab bar in pixels. The bar lies over the web pages, which leave room for it. */
export const stripHeight = 40;
/** Height in pixels of the tab's own bar in the bottom-bar style. */
export const lowBarHeight = 38;
const appBarHeight = 50;
/** Height in pixels of the part of the app that stays visible below the browser in the dialog style. */
const belowDialog = 49;

/** Returns the height in pixels of the browser's bars at the bottom of the screen. */
export function browserBarsBelow(): number {
  const browser = find("WebViewProvider");
  if (!browser?.isOnScreen) return 0;
  const { appBarTop, useTabsFullBrowser } = the("SettingsProvider");
  const strip = useTabsFullBrowser && !browser.hideTabs ? stripHeight : 0;
  if (browser.currentUiMode === "fullScreen") return strip;
  if (!browser.bottomBarStyleEnabled) return strip + (appBarTop ? 0 : appBarHeight);
  return strip + lowBarHeight + (browser.bottomBarStyleType === 2 ? belowDialog : 0);
}
