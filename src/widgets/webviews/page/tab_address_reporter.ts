import { the } from "../../../config/registry.ts";
import { isAutoLoginUrl, isJailRescueUrl } from "../../../providers/web_view/game_address.ts";
import { clock } from "../../../utils/clock.ts";

const minReportIntervalMs = 1500;

/** Matches addresses within the item market, which don't count as visits. */
const marketItemUrlPattern = /imarket\.php#\/[0-9||.]+$/;

/** Whether a URL must not be opened again, so that it belongs neither in the tab's history nor in the saved tab. */
const isSingleUseUrl = (url: string) => isAutoLoginUrl(url) || isJailRescueUrl(url);

/** A step back or forward in the tab's history that hasn't finished loading. */
interface UnfinishedHistoryStep {
  fromUrl: string;
  toUrl: string;
  /** Addresses of the steps just before this one whose pages hadn't loaded yet. They may still load first. */
  precedingUnfinishedStepUrls: readonly string[];
  /** Whether the address to which the step has led was reported to the tab manager. */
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
  private _unfinishedHistoryStep: UnfinishedHistoryStep | null = null;
  /** Addresses from which the web page itself has led to its current one. They don't belong in the tab's history. */
  private _replacedUrls: readonly string[] = [];

  constructor(key: string) {
    this._webViewKey = key;
  }

  /**
   * Called when the app opens an address. `isHistoryStep`: it is a step within the tab's history, so no new entry is
   * added.
   */
  onNavigationByApp(isHistoryStep: boolean, from: string, to: string) {
    if (isHistoryStep) this.discardDelayedReport();
    else this.sendDelayedReportNow();
    const previousStep = this._unfinishedHistoryStep;
    const unloadedStepUrls =
      previousStep && !previousStep.isReported ? [...previousStep.precedingUnfinishedStepUrls, previousStep.toUrl] : [];
    this._unfinishedHistoryStep = isHistoryStep
      ? { fromUrl: from, toUrl: to, precedingUnfinishedStepUrls: unloadedStepUrls, isReported: false }
      : null;
  }

  /** Called when the web page itself opens an address. Ends a history step whose page never loaded. */
  forgetUnfinishedHistoryStep() {
    this._unfinishedHistoryStep = null;
  }

  /**
   * Called when the user stays on a web page that asked before leaving. An unfinished step through the history is
   * undone.
   */
  onNavigationCancelled() {
    if (!this._unfinishedHistoryStep || this._unfinishedHistoryStep.isReported) return;
    this._unfinishedHistoryStep = null;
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
    if (this._unfinishedHistoryStep) this._reportHistoryStep(this._unfinishedHistoryStep, url);
    else this.onAddressChanged(url);
  }

  onAddressChanged(url: string) {
    if (isSingleUseUrl(url)) return;
    const currentStep = this._unfinishedHistoryStep;
    if (currentStep) {
      // Ignores the old page's address, which the page may still report after the step has started.
      if (currentStep.isReported || url !== currentStep.fromUrl) this._reportHistoryStep(currentStep, url);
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
    if (this._unfinishedHistoryStep?.isReported) this._unfinishedHistoryStep = null;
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

  /** Reports where a step through the history has led. After a redirect, that isn't the expected address. */
  private _reportHistoryStep(step: UnfinishedHistoryStep, url: string) {
    if (step.isReported && url === this._reportedUrl) return;
    const browser = the("WebViewProvider");
    if (browser.areUrlsEquivalent(url, step.toUrl)) this._unfinishedHistoryStep = null;
    else if (step.precedingUnfinishedStepUrls.includes(url)) return;
    step.isReported = true;
    this._recordSentReport(url);
    browser.reportTabHistoryStep(this._webViewKey, url);
  }

  private _recordSentReport(url: string) {
    this._reportedUrl = url;
    this._reportedAt = clock.now();
  }
}
