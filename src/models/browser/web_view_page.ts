import type { BrowserRefreshSetting } from "./browser_refresh_setting.ts";
import type { ChainingPayload } from "./chaining_payload.ts";
import type { HealingPages } from "./healing_pages.ts";

/** What a tab's page is made with. It never changes. */
export interface WebViewFull {
  tabUid: string;
  /** An engine window that a page opened and this page shows; null for ordinary tabs. */
  windowId: string | null;
  url: string;
  chatRemovalActive: boolean;
  allowDownloads: boolean;
  /** The tab's `webViewKey`: new for each page, kept while the tab sleeps. */
  key: string;
  isChainingBrowser: boolean;
  chainingPayload: ChainingPayload | null;
}

/** A page in whatever browser of the app, as the dialogs over it know it. */
export interface BrowsedPage {
  /** The present address and title, which may be newer than what was last reported. */
  readonly currentUrl: string;
  readonly pageTitle: string;
  /** Goes to an address as the player would. */
  load(url: string): void;
  /** Only the tabs of the main browser have them. */
  readonly tabTools?: {
    find(wasFullScreen: boolean): void;
    /** Percent; 0 is the engine's own. */
    setInitialScale(scale: number): void;
    openDevTools(): void;
  };
}

/**
 * The live page of an awake tab, as the tab manager sees it. The manager makes it with the tab, through `WebViewPages`,
 * and disposes of it when the tab is removed, put to sleep or rebuilt; the views only draw it. The engine's view has the
 * page's `key` as its id, so that a rebuilt page never meets the view of the one before.
 */
export interface WebViewPage extends BrowsedPage {
  readonly widget: WebViewFull;
  chatRemovalActive: boolean;
  /** The player's own choice while full screen hides all chats. */
  chatRemovalWhileFullScreen: boolean;

  /** With `omitHistory` it is a step through the tab's history, which knows of it. */
  loadFromExterior(omitHistory: boolean, url: string): void;
  /** Reports the address that it may have held back. */
  tellVisits?(): void;
  reloadFromOutside(): Promise<void>;
  closeBrowserFromOutside(): Promise<void>;
  /** Forgets what the page has stored, and goes to the game's home page. */
  startOver(): Promise<void>;
  /** Runs a script in the page; its failure is no one's business. */
  runScript(source: string): Promise<unknown>;

  pauseThisWebview(): Promise<void>;
  resumeThisWebview(options?: { publish?: boolean }): Promise<void>;
  publishTabState(state?: { isActiveTab?: boolean; isWebViewVisible?: boolean }): Promise<void>;

  /** True: the tab's full lock forbids going there. The page then shows its own warning. */
  lockedTabShouldCancelsNavigation(target: string): boolean;
  /** Looks for the game's login errors, and logs in again when the player has that set up. */
  assessErrorCases?(): Promise<void>;

  updatePullToRefresh(method: BrowserRefreshSetting): void;
  openUrlDialog(): void;
  /** Ends a search in the page; false: there was none. */
  closeFind?(): boolean;

  /** What is left of its series of attacks, with the target at hand; null for an ordinary page. */
  readonly chainingPayload: ChainingPayload | null;
  convertToChainingBrowser(payload: ChainingPayload): void;
  cancelChainingBrowser(): Promise<void>;
  nextChainAttack(): void;
  openHealingPage(page: HealingPages): void;
  openCloseChainWidgetFromOutside(): void;

  dispose(): void;
}

/** Makes pages. The tab manager finds it by name, because pages need the tab manager themselves. */
export interface WebViewPages {
  create(widget: WebViewFull): WebViewPage;
}
