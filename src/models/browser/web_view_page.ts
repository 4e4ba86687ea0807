import type { BrowserRefreshSetting } from "./browser_refresh_setting.ts";
import type { ChainingPayload } from "./chaining_payload.ts";
import type { HealingPages } from "./healing_pages.ts";

/** The fixed properties with which a tab's web page is created. */
export interface WebViewFull {
  tabUid: string;
  /** Id of a browser window that a web page has opened; null for ordinary tabs. */
  windowId: string | null;
  url: string;
  chatRemovalActive: boolean;
  allowDownloads: boolean;
  /** The tab's `webViewKey`. Changes when the tab's web view is rebuilt, not when it navigates or wakes up. */
  key: string;
  isChainingBrowser: boolean;
  chainingPayload: ChainingPayload | null;
}

/** A web page in any of the app's browsers, with what the browser's dialogs need. */
export interface BrowsedPage {
  /** The current address and title, which may be newer than the last reported ones. */
  readonly currentUrl: string;
  readonly pageTitle: string;
  /** Opens an address as if the user had entered it. */
  load(url: string): void;
  /** Functions that only tabs of the main browser offer. */
  readonly tabTools?: {
    openFindBar(wasFullScreen: boolean): void;
    /** Sets the zoom in percent; 0 is the engine's default. */
    setInitialScale(scale: number): void;
    openDevTools(): void;
  };
}

/**
 * The web page of a tab that isn't asleep, as the tab manager uses it. The tab manager creates the page through
 * `WebViewPageFactory`, and disposes of it when the tab is removed, put to sleep or rebuilt. The engine's view has the
 * page's `key` as id, so that a rebuilt page never uses the old view.
 */
export interface WebViewPage extends BrowsedPage {
  readonly properties: WebViewFull;
  chatRemovalActive: boolean;
  /** Whether the chat is hidden outside full screen. Stored while full screen hides the chat. */
  chatRemovalOutsideFullScreen: boolean;

  /**
   * Opens an address. With `omitHistory`, the tab's history isn't changed, because this is a step within the history.
   */
  loadFromExterior(omitHistory: boolean, url: string): void;
  /** Reports visited addresses that haven't been reported yet. */
  reportVisits?(): void;
  reloadFromOutside(): Promise<void>;
  closeBrowserFromOutside(): Promise<void>;
  /** Clears the web page's stored data and opens the game's home page. */
  clearStorageAndOpenHomePage(): Promise<void>;
  /** Runs a script in the web page. Errors are ignored. */
  runScript(source: string): Promise<unknown>;

  pauseThisWebview(): Promise<void>;
  resumeThisWebview(options?: { publish?: boolean }): Promise<void>;
  /** Passes to the web page's userscripts whether the tab is active and the browser visible. */
  publishTabState(state?: { isActiveTab?: boolean; isWebViewVisible?: boolean }): Promise<void>;

  /** Whether the tab's full lock forbids opening this address. If so, the page also shows a warning. */
  lockedTabShouldCancelsNavigation(target: string): boolean;
  /** Looks for login errors of the game, and signs in again if the user has enabled this. */
  assessErrorCases?(): Promise<void>;

  updatePullToRefresh(method: BrowserRefreshSetting): void;
  openUrlDialog(): void;
  /** Closes the search bar. Returns false if it wasn't open. */
  closeFindBar?(): boolean;

  /** The current and remaining targets of the tab's series of attacks; null for an ordinary page. */
  readonly chainingPayload: ChainingPayload | null;
  /** Starts a series of attacks in this tab. The caller opens the first target's page. */
  convertToChainingBrowser(payload: ChainingPayload): void;
  /** Ends the series of attacks. The web page stays open. */
  cancelChainingBrowser(): Promise<void>;
  /** Opens the attack page of the next target. */
  nextChainAttack(): void;
  openHealingPage(page: HealingPages): void;
  /** Shows or hides the panel with the faction's chain. */
  openCloseChainWidgetFromOutside(): void;

  dispose(): void;
}

/** Creates web pages for tabs. The tab manager looks this up by name, because importing it would be circular. */
export interface WebViewPageFactory {
  create(properties: WebViewFull): WebViewPage;
}
