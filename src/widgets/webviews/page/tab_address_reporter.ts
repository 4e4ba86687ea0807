import { the } from "../../../config/registry.ts";
import { isAutoLoginUrl, isJailRescueUrl } from "../../../providers/web_view/game_address.ts";
import { clock } from "../../../utils/clock.ts";

const minReportIntervalMs = 1500;

/** Matches addresses within the item market, which don't count as visits. */
const marketItemUrlPattern = /imarket\.php#\/[0-9||.]+$/;

/** Whether a URL must not be opened again, so that it belongs neither in the tab's history nor in the saved tab. */
const isSingleUseUrl = (url: string) => isAutoLoginUrl(url) || isJailRescueUrl(url);

/**
 * A load that adds no entry to the tab's history, until its page has loaded: a step back or forward, a login, or the
 * first load after a crash.
 */
interface UnrecordedLoad {
  fromUrl: string;
  toUrl: string;
  /** Addresses of the unrecorded loads just before this one whose pages hadn't loaded yet. They may still load first. */
  precedingUnfinishedUrls: readonly string[];
  /** Whether the address to which the load has led was reported to the tab manager. */
  isReported: boolean;
}

/**
 * Reports a tab's address to the tab manager, which updates the tab's history and saved address. Of addresses that
 * follow each other quickly, only the last one is reported.
 */
export class TabAddressReporter {
  /** The `webViewKey` of the tab's page. */
  private readonly _webViewKey: string;
  private _reportedUrl = "";
  private _reportedAt = Number.NEGATIVE_INFINITY;
  private _urlForDelayedReport: string | null = null;
  private _reportTimer: ReturnType<typeof setTimeout> | undefined;
  /** Its addresses don't count as visits. If it is a step back or forward, `TabHistory` can undo it. */
  private _unrecordedLoad: UnrecordedLoad | null = null;
  /** Addresses from which the web page itself has led to its current one. They don't belong in the tab's history. */
  private _replacedUrls: readonly string[] = [];

  constructor(key: string) {
    this._webViewKey = key;
  }

  /** Called when the app opens an address. With `omitHistory`, the address gets no entry in the tab's history. */
  onNavigationByApp(omitHistory: boolean, from: string, to: string) {
    if (omitHistory) this.discardDelayedReport();
    else this.sendDelayedReportNow();
    const previousLoad = this._unrecordedLoad;
    const precedingUnfinishedUrls =
      previousLoad && !previousLoad.isReported ? [...previousLoad.precedingUnfinishedUrls, previousLoad.toUrl] : [];
    this._unrecordedLoad = omitHistory
      ? { fromUrl: from, toUrl: to, precedingUnfinishedUrls, isReported: false }
      : null;
  }

  /** Called when the web page itself opens an address. Ends an unrecorded load whose page never loaded. */
  forgetUnrecordedLoad() {
    this._unrecordedLoad = null;
  }

  /**
   * Called when the user stays on a web page that asked before leaving. Unfinished steps through the history are undone.
   */
  onNavigationCancelled() {
    if (!this._unrecordedLoad || this._unrecordedLoad.isReported) return;
    this._unrecordedLoad = null;
    the("WebViewProvider").restoreTabAfterCanceledNavigation(this._webViewKey);
  }

  /** Called before an address change if the list of replaced addresses changes with it. */
  setReplacedUrls(urls: readonly string[]) {
    // Reports the pending address first, as the tab would otherwise keep the one that it has replaced.
    if (urls.length === 0) this.sendDelayedReportNow();
    this._replacedUrls = urls;
  }

  /** Called when a new document starts loading. */
  onLoadStart(url: string) {
    if (isSingleUseUrl(url)) return;
    if (this._unrecordedLoad) this._reportUnrecordedLoad(this._unrecordedLoad, url);
    else this.onAddressChanged(url);
  }

  onAddressChanged(url: string) {
    if (isSingleUseUrl(url)) return;
    const load = this._unrecordedLoad;
    if (load) {
      // Ignores the old page's address, which the page may still report after the load was requested.
      if (load.isReported || url !== load.fromUrl) this._reportUnrecordedLoad(load, url);
      return;
    }
    if (url === "" || marketItemUrlPattern.test(url)) return;
    this._urlForDelayedReport = url;
    const remainingMs = minReportIntervalMs - clock.getMsSince(this._reportedAt);
    if (remainingMs <= 0) this.sendDelayedReportNow();
    else this._reportTimer ??= setTimeout(() => this.sendDelayedReportNow(), remainingMs);
  }

  /** Called when the document has loaded completely. */
  onLoadStop(url: string) {
    if (this._unrecordedLoad?.isReported) this._unrecordedLoad = null;
    this.onAddressChanged(url);
    this.sendDelayedReportNow();
  }

  /** Reports the pending address at once, e.g. because the user is about to go back from it. */
  sendDelayedReportNow() {
    const url = this._urlForDelayedReport;
    this.discardDelayedReport();
    const browser = the("WebViewProvider");
    if (url === null || browser.areUrlsEquivalent(this._reportedUrl, url)) return;
    this._recordSentReport(url);
    browser.reportTabLoadUrl(this._webViewKey, url, this._replacedUrls);
  }

  /** Discards the address that hasn't been reported yet. */
  discardDelayedReport() {
    clearTimeout(this._reportTimer);
    this._reportTimer = undefined;
    this._urlForDelayedReport = null;
  }

  /** Reports where an unrecorded load has led. After a redirect, that isn't the expected address. */
  private _reportUnrecordedLoad(load: UnrecordedLoad, url: string) {
    if (load.isReported && url === this._reportedUrl) return;
    const browser = the("WebViewProvider");
    if (browser.areUrlsEquivalent(url, load.toUrl)) this._unrecordedLoad = null;
    else if (load.precedingUnfinishedUrls.includes(url)) return;
    load.isReported = true;
    this._recordSentReport(url);
    browser.reportTabUnrecordedLoad(this._webViewKey, url);
  }

  private _recordSentReport(url: string) {
    this._reportedUrl = url;
    this._reportedAt = clock.now();
  }
}
