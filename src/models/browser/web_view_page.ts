import type { HistoryDirection } from "../../platform/web_views.ts";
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
  /**
   * The tab's `webViewKey`, with which the web page reports to its tab. Changes when the tab's web view is rebuilt
   * after a problem, not when it navigates or wakes up.
   */
  key: string;
  chainingPayload: ChainingPayload | null;
}

/** A web page in any of the app's browsers, with what the browser's dialogs need. */
export interface WebPageInAnyBrowser {
  /** The page's present address. The tab's own `url` and history are updated a little later. */
  readonly currentUrl: string;
  readonly pageTitle: string;
  /** Opens an address in this page, and adds it to the history. */
  loadUrl(url: string): void;
  /** Functions that only tabs of the main browser offer. */
  readonly tabOnlyActions?: {
    /** Opens the bar for finding text in the page. `wasFullScreen`: the bar's close button returns to full screen. */
    openFindBar(wasFullScreen: boolean): void;
    /** Changes the page's zoom; 0 means the engine's default. */
    setZoomPercent(percent: number): void;
    openDevTools(): void;
  };
}

/**
 * The web page of a tab that isn't asleep, as the tab manager uses it. The tab manager creates the page through
 * `WebViewPageFactory`, and disposes of it when the tab is removed, put to sleep or rebuilt. The id of the engine's
 * view contains the page's `key`, so that a rebuilt page never uses the old view.
 */
export interface WebViewPage extends WebPageInAnyBrowser {
  readonly properties: WebViewFull;
  chatRemovalActive: boolean;
  /** Whether the chat was hidden before full screen, which may hide it too. Restored when full screen ends. */
  wasChatRemovedBeforeFullScreen: boolean;

  /**
   * Opens an address. With `omitHistory`, the address isn't added to the tab's history, e.g. for a step back.
   * `historyDirection`: the user goes back or forward to the address, and finds the web page as they left it.
   */
  loadFromExterior(omitHistory: boolean, url: string, historyDirection?: HistoryDirection): void;
  /**
   * Resolves to true once the requested web page has replaced the current one, or to false if the user stays on a web
   * page that asked before being left.
   */
  waitUntilLeft(): Promise<boolean>;
  /** Adds the page's newest address to the tab's history at once, which otherwise happens after a short delay. */
  flushPendingHistory(): void;
  /** Reloads the web page and restores its scroll position. */
  reloadFromOutside(): Promise<void>;
  /** Ends full screen and hides the browser. */
  closeBrowserFromOutside(): Promise<void>;
  /**
   * Clears the web page's local storage, but neither its cookies nor the values of userscripts, and opens the game's home
   * page.
   */
  clearLocalStorageAndOpenHomePage(): Promise<void>;
  /** Runs a script in the web page and returns its result. An error is only logged; the result is then undefined. */
  runScript(source: string): Promise<unknown>;

  pauseThisWebview(): Promise<void>;
  /** Resumes a paused web page. Also calls `publishTabState`, unless `publish` is false. */
  resumeThisWebview(options?: { publish?: boolean }): Promise<void>;
  /** Tells the web page's scripts whether their tab is the active one and whether the browser is visible. */
  publishTabState(state?: { isActiveTab?: boolean; isWebViewVisible?: boolean }): Promise<void>;

  /**
   * Returns true if the tab's full lock forbids opening this address. The user then sees a warning, or the address
   * opens in a new tab, depending on the settings.
   */
  lockedTabShouldCancelsNavigation(target: string): boolean;
  /** Logs the user in again if the web page shows the game's login form and the user has enabled automatic logins. */
  assessErrorCases(): Promise<void>;

  updatePullToRefresh(method: BrowserRefreshSetting): void;
  openUrlDialog(): void;
  /** Closes the bar for finding text in the page. Returns false if it wasn't open. */
  closeFindBarIfOpen(): boolean;
  /** Ends the full screen that the web page itself has requested, e.g. for a video. Returns false if there was none. */
  leaveFullScreenOfWebPage(): boolean;

  /** The current and remaining targets of the tab's series of attacks; null for an ordinary page. */
  readonly chainingPayload: ChainingPayload | null;
  /** Starts a series of attacks in this tab. The caller opens the first target's page. */
  convertToChainingBrowser(payload: ChainingPayload): void;
  /** Ends the series of attacks. The web page stays open. */
  cancelChainingBrowser(): Promise<void>;
  /** Opens the attack page of the next target. */
  nextChainAttack(): void;
  openHealingPage(page: HealingPages): void;
  /** Shows or hides the panel with the timer of the faction's chain. */
  openCloseChainWidgetFromOutside(): void;

  /**
   * Closes the web page before its tab is closed. If the user could lose what they have entered there, shows the tab and
   * asks them first. Resolves to false if they stay.
   */
  confirmClosing(): Promise<boolean>;
  /** The web page's open questions to the user. */
  readonly questions: { readonly first: object | undefined; readonly isBlocking: boolean; cancelFirst(): boolean };
  dispose(): void;
}

/** Creates web pages for tabs. The tab manager looks this up by name, because importing it would be circular. */
export interface WebViewPageFactory {
  /** `openViewId`: the tab's view if the host has kept it open during a reload of the app. Otherwise creates a view. */
  create(properties: WebViewFull, openViewId?: string): WebViewPage;
}
