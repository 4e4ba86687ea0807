import { useEffect } from "react";
import { the } from "../../../config/registry.ts";
import { type ShowCase, startShowCases } from "../../common/show_cases.ts";

const bar: ShowCase = {
  id: "webview_titleBar",
  target: "[data-tour='title']",
  title: "Options menu",
  text: "\nTap the page title to open a menu with additional options, including faction attack assists calls!\n\nSwipe left/right to browse back/forward\n\nSwipe down/up to hide or show your tab bar!",
};

const close: ShowCase = {
  id: "webview_closeButton",
  target: "[data-tour='close']",
  title: "Options menu",
  text: "\nLong press the bottom bar of the quick browser to open a menu with additional options, including faction attack assists calls!\n\nSwipe down/up to hide or show your tab bar!",
};

const tabs: ShowCase[] = [
  {
    id: "tabs_quickMenuButton2",
    target: "[data-tour='quick-menu']",
    title: "Quick menu",
    text: "\nTap to show a quick list of quick actions, including shortcuts, fullscreen mode and more! Some quick shortcuts are:\n\nDouble tap to get quick access to shortcuts\n\nWhen in full screen mode, long-press to revert to windowed mode immediately",
  },
  {
    id: "tabs_newTabButton",
    target: "[data-tour='new-tab']",
    title: "New tab button",
    text: "\nTap to add a new tab.\n\nLong-press to change between icons and page titles in your tabs.",
  },
];

/** Shows the player around the browser, a while after it first comes to the front. */
export function useBrowserTours(seen: boolean) {
  useEffect(() => {
    if (!seen) return;
    const timer = window.setTimeout(() => {
      if (!the("WebViewProvider").browserShowInForeground) return;
      startShowCases([the("WebViewProvider").bottomBarStyleEnabled ? close : bar, ...tabs]);
    }, 1500);
    return () => window.clearTimeout(timer);
  }, [seen]);
}
