import { makeAutoObservable, observableRef } from "mobx";
import type { WebViewFull, WebViewPage } from "../../models/browser/web_view_page.ts";
import { Allowance } from "../../utils/allowance.ts";

/** One tab of the browser. It is awake while it has a page; asleep, it keeps what the next page is made with. */
export class TabDetails {
  /** What its page was made with, or will be. */
  widget: WebViewFull;
  webView: WebViewPage | null = null;
  /** Its page has reported an address. */
  initialLoadDone = false;

  /** Last reported. */
  url: string;
  pageTitle = "";
  /** Oldest first. */
  historyBack: string[] = [];
  historyForward: string[] = [];
  chatRemovalActive: boolean;
  isChainingBrowser: boolean;
  /** When it was last current, or else made; milliseconds since the epoch. */
  lastUsedTime = 0;

  /** It keeps its place; with `isLockFull` also its page. */
  isLocked = false;
  isLockFull = false;
  customName = "";
  customNameInTitle = false;
  customNameInTab = true;

  /** How often its page was made anew because it didn't start; the page counts. */
  recoveryRebuilds = 0;
  /** How often a page that broke down is made anew by itself. */
  readonly rebuilds = new Allowance(2, 150_000);
  /** The page lost its renderer in the background. */
  webViewUnresponsive = false;

  constructor(widget: WebViewFull) {
    this.widget = widget;
    this.url = widget.url;
    this.chatRemovalActive = widget.chatRemovalActive;
    this.isChainingBrowser = widget.isChainingBrowser;
    makeAutoObservable(this, { widget: observableRef, webView: observableRef, rebuilds: false });
  }

  get tabUid() {
    return this.widget.tabUid;
  }
  /** Names the page in its reports; a page made anew has a new one. */
  get webViewKey() {
    return this.widget.key;
  }
  get sleepTab() {
    return this.webView === null;
  }
}
