/*
 * Holds the steps of the guided tour that explains the browser's controls, and the hook that
 * starts it. A step pairs the selector of a control with its texts and an id. The hook waits until
 * the browser has stayed visible on one URL for 1.5 seconds, then hands a single list to
 * showUnseenTourSteps: the step for the bar in use, then those for page tools, then those for
 * tabs. The step for the first new tab is exported on its own and isn't in that list.
 */
import { useEffect } from "react";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { showUnseenTourSteps, type TourStep } from "../../common/guided_tour.ts";

/** Returns the selector for a part of the visible page. Hidden pages contain the same parts. */
const getSelectorInVisiblePage = (part: string) => `:not([inert]) > .k-web [data-tour='${part}']`;

/** Returns what the options menu contains. Faction assistance needs a cloud. */
const getOptionsMenuText = () =>
  `additional options${platform().config.hasCloud ? ", including faction attack assists calls" : ""}!`;

/**
 * Built by a function, so that the platform's configuration is read when the tour starts and not
 * when the module loads. Without a cloud, the first sentence ends with "a menu with additional
 * options!".
 */
const createTitleBarStep = (): TourStep => ({
  idStoredWhenSeen: "webview_titleBar",
  targetSelector: getSelectorInVisiblePage("title"),
  title: "Options menu",
  text: `\nTap the page title to open a menu with ${getOptionsMenuText()}\n\nSwipe left/right to browse back/forward\n\nSwipe down/up to hide or show your tab bar!`,
});

/**
 * Takes the place of the title bar step when the bottom bar style is on. It has its own id, so the
 * two steps are told apart although they share a heading.
 */
const createBottomBarMenuStep = (): TourStep => ({
  idStoredWhenSeen: "webview_closeButton",
  targetSelector: getSelectorInVisiblePage("close"),
  title: "Options menu",
  text: `\nLong press the bottom bar of the quick browser to open a menu with ${getOptionsMenuText()}\n\nSwipe down/up to hide or show your tab bar!`,
});

/** Steps for icons that only some web pages have. */
const pageToolSteps: TourStep[] = [
  {
    idStoredWhenSeen: "webview_playPauseChain",
    targetSelector: getSelectorInVisiblePage("next-attack"),
    title: "Chain Forward/Stop!",
    text: "\nYou can now continue your chain even if you close the browser.\n\nIf you would like to stop your chain at some point, long-press this button to revert to a standard browser tab!",
  },
  {
    idStoredWhenSeen: "webview_tradesOptions",
    targetSelector: getSelectorInVisiblePage("trades"),
    title: "Trading options!",
    text: "\nIf you are a trader, you can manage the different trading providers available in Zendra Kuvo by tapping this icon (e.g.: Zendra Exchange)!\n\nThere's also additional options available, such as detailed profit information.\n\nIf you prefer, you can also deactivate the whole Trade Calculator widget to gain some space.",
  },
  {
    idStoredWhenSeen: "profile_check_button",
    targetSelector: getSelectorInVisiblePage("player-lists"),
    title: "Did you know?",
    text: "\nYou can tap this icon to add or remove this or any other player from several of your lists (including entire factions in War!).\n\nIt will also allow you to quickly copy the player's ID and the profile's page link.\n\nA green icon means the player is not in any of your lists, while an orange icon means he/she is at least associated with one of them.\n\nTry it out!",
  },
];

/**
 * These selectors search the whole document, unlike those of the page tools, which match only
 * inside a page whose parent isn't inert.
 */
const tabSteps: TourStep[] = [
  {
    idStoredWhenSeen: "tabs_quickMenuButton2",
    targetSelector: "[data-tour='quick-menu']",
    title: "Quick menu",
    text: "\nTap to show a quick list of quick actions, including shortcuts, fullscreen mode and more! Some quick shortcuts are:\n\nDouble tap to get quick access to shortcuts\n\nWhen in full screen mode, long-press to revert to windowed mode immediately",
  },
  {
    idStoredWhenSeen: "tabs_newTabButton",
    targetSelector: "[data-tour='new-tab']",
    title: "New tab button",
    text: "\nTap to add a new tab.\n\nLong-press to change between icons and page titles in your tabs.",
  },
];

/** Explains how to use tabs when the user opens a new one for the first time. */
export const stepShownOnFirstNewTab: TourStep = {
  idStoredWhenSeen: "tabs_general2",
  targetSelector: "[data-tour='tabs']",
  title: "New tab...!",
  text: "\nYou've opened a new tab!\n\nThere are two important things to remember: a DOUBLE TAP will open a menu with a few options (including navigation arrows which might be useful in full screen mode!), and a TRIPLE TAP will instantly remove a tab (except for the first one, which is persistent).\n\nVisit the Tips section for more information!\n",
};

/** Starts the guided tour of the browser shortly after the browser becomes visible or opens another web page. */
export function useBrowserTours(isVisible: boolean) {
  // Read while rendering, so that it can be a dependency of the effect. A new URL is noticed only
  // when the calling component renders again.
  const currentUrl = the("WebViewProvider").currentTabUrl();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page may have icons that need an explanation
  useEffect(() => {
    // No timer has to be cleared here, as the cleanup of the previous run has already done it.
    if (!isVisible) return;
    // Each change of URL starts the wait again: if the page changes after 1000 ms, the tour starts
    // 2500 ms after the first page appeared.
    const tourTimer = window.setTimeout(() => {
      // Checked when the timer fires, because this value isn't a dependency: the browser may have
      // left the foreground during the wait without running the effect again.
      if (!the("WebViewProvider").browserShowInForeground) return;
      showUnseenTourSteps([
        the("WebViewProvider").bottomBarStyleEnabled ? createBottomBarMenuStep() : createTitleBarStep(),
        ...pageToolSteps,
        ...tabSteps,
      ]);
    }, 1500);
    // Also runs when the component unmounts, so no tour starts for a browser that is gone.
    return () => window.clearTimeout(tourTimer);
  }, [isVisible, currentUrl]);
}
