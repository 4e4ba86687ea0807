import { makeAutoObservable, observableRef } from "mobx";
import type { WebViewFull, WebViewPage } from "../../models/browser/web_view_page.ts";
import { RateLimiter } from "../../utils/rate_limiter.ts";
import { replaceJailRescueUrl } from "./game_address.ts";
import { TabHistory } from "./tab_history.ts";

/**
 * A tab of the browser. Its web page is loaded only if `webView` is set. A tab without a loaded page keeps the data for
 * loading it again.
 */
export class TabDetails {
  /** The properties with which the tab's web page was created, or will be. */
  webPageCreationOptions: WebViewFull;
  webView: WebViewPage | null = null;
  /** Whether the tab's web page has reported a URL since it was created. */
  initialLoadDone = false;

  /** The URL that the web page reported last. */
  url: string;
  pageTitle = "";
  /** URLs for the back button, oldest first. */
  historyBack: string[] = [];
  historyForward: string[] = [];
  /** Changes `url`, `historyBack` and `historyForward` as the user visits pages and goes back and forward. */
  readonly history = new TabHistory(this);
  /** Whether the tab hides the game's chat. */
  chatRemovalActive: boolean;
  /** When the user last used or created the tab, in epoch milliseconds. */
  lastUsedTime = 0;

  /** A locked tab can't be closed or moved among unlocked tabs. With `isLockFull`, it also stays on its web page. */
  isLocked = false;
  isLockFull = false;
  customName = "";
  /** Whether the title bar shows the custom name. */
  customNameInTitle = false;
  /** Whether the tab strip shows the custom name. */
  customNameInTab = true;

  /**
   * How often in a row the tab's web page was created again because it didn't start. Counted by the web page itself.
   */
  recoveryRebuilds = 0;
  /** Limits how often a crashed web page is created again automatically. */
  readonly crashedPageRebuildLimiter = new RateLimiter(2, 150_000);
  /** Whether the web page lost its renderer process while it was in the background. */
  webViewUnresponsive = false;

  constructor(pageProperties: WebViewFull) {
    this.webPageCreationOptions = pageProperties;
    // The web page is still created with the original URL, but only once.
    this.url = replaceJailRescueUrl(pageProperties.url);
    this.chatRemovalActive = pageProperties.chatRemovalActive;
    makeAutoObservable(this, {
      webPageCreationOptions: observableRef,
      webView: observableRef,
      history: false,
      crashedPageRebuildLimiter: false,
    });
  }

  get tabUid() {
    return this.webPageCreationOptions.tabUid;
  }
  /**
   * Id with which the web page reports to its tab. Changes when the web page is replaced, e.g. after a crash, but not
   * when the tab is unloaded and loaded again.
   */
  get webViewKey() {
    return this.webPageCreationOptions.key;
  }
  /** Whether a series of attacks runs in the tab. */
  get isChainingBrowser(): boolean {
    return Boolean(this.webView?.chainingPayload);
  }
  /** Whether the tab's web page isn't loaded. */
  get sleepTab() {
    return this.webView === null;
  }
}
