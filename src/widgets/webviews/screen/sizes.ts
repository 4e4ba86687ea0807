import { find, the } from "../../../config/registry.ts";

/** Pixels. The tab strip lies over the pages, which keep room for it. */
export const stripHeight = 40;
/** The page's own bar in the bottom-bar style. */
export const lowBarHeight = 38;
const appBarHeight = 50;
/** The dialog style leaves so much of the app in sight. */
const belowDialog = 49;

/** What the browser's bars take of the screen's lower end. */
export function browserBarsBelow(): number {
  const browser = find("WebViewProvider");
  if (!browser?.isOnScreen) return 0;
  const { appBarTop, useTabsFullBrowser } = the("SettingsProvider");
  const strip = useTabsFullBrowser && !browser.hideTabs ? stripHeight : 0;
  if (browser.currentUiMode === "fullScreen") return strip;
  if (!browser.bottomBarStyleEnabled) return strip + (appBarTop ? 0 : appBarHeight);
  return strip + lowBarHeight + (browser.bottomBarStyleType === 2 ? belowDialog : 0);
}
