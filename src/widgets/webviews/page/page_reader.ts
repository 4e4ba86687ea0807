import { compareStructural, makeAutoObservable, observable, observableRef, reaction, runInAction } from "mobx";
import { unawaited } from "../../../utils/unawaited.ts";
import type { TabPage } from "./page_module.ts";
import type { ObservablePageValue, PageValueSource } from "./page_value.ts";

/** Delay between a change of the web page and reading its values. Further changes in this time cause no second read. */
const readDelayMs = 200;
/** Maximum time for reading a value again that the web page doesn't show yet. */
const maxTotalRetryMs = 30_000;
const maxRetryPauseMs = 1000;
/** Pauses before further reads after a successful one, as a web page may draw new data some time after fetching it. */
const lateReadDelaysMs = [1000, 2500];
/** Time for which a value is kept after the web page has stopped showing it, as the page may only be reloading. */
const maxMissingValueKeptMs = 10_000;

class TrackedPageValue implements ObservablePageValue<unknown> {
  value: unknown = null;
  /** The address at which the value was read; empty if there is no value. */
  sourceUrl = "";
  /** Time since which the web page no longer shows the value; null while it does. */
  #valueMissingSince: number | null = null;
  readonly source: PageValueSource<unknown, unknown>;

  constructor(source: PageValueSource<unknown, unknown>) {
    this.source = source;
    makeAutoObservable(this, {
      value: observableRef,
      source: false,
    });
  }

  get isValueKnown() {
    return this.sourceUrl !== "";
  }

  setValue(value: unknown, sourceUrl = "") {
    this.sourceUrl = sourceUrl;
    this.#valueMissingSince = null;
    if (!compareStructural(this.value, value)) this.value = value;
  }

  resetIfMissingTooLong() {
    this.#valueMissingSince ??= performance.now();
    if (performance.now() - this.#valueMissingSince > maxMissingValueKeptMs) this.setValue(null);
  }
}

type ReadablePage = Pick<TabPage, "currentUrl" | "currentGamePage" | "runScript">;

/**
 * Reads the values that the app's tools need from a web page. One script reads them all after each change. Results are
 * ignored if another page was opened meanwhile.
 */
export class PageValueReader {
  private readonly _page: ReadablePage;
  private readonly _trackedValues = observable.array<TrackedPageValue>([], { deep: false });
  private readonly _reactionDisposers: readonly (() => void)[];
  private _readTimer: ReturnType<typeof setTimeout> | undefined;
  private _isReading = false;
  /** Whether something changed while the web page was being read. */
  private _hasPageChangedDuringRead = false;
  /** Number of reads for late content since the last change. */
  private _lateReadCount = lateReadDelaysMs.length;
  private _pageChangedAt = 0;
  private _retryPauseMs = readDelayMs;

  constructor(page: ReadablePage) {
    this._page = page;
    this._reactionDisposers = [
      reaction(
        () => page.currentGamePage,
        () => {
          for (const trackedValue of this._trackedValues) trackedValue.setValue(null);
          this.onPageContentMayHaveChanged();
        },
        { equals: compareStructural },
      ),
      // Reads the open page again when a tool is switched on.
      reaction(() => this._trackedValuesForCurrentPage.length, this.onPageContentMayHaveChanged.bind(this)),
    ];
  }

  watchPageValueAsObservable<A, G>(source: PageValueSource<A, G>): ObservablePageValue<A> {
    const trackedValue = new TrackedPageValue(source as PageValueSource<unknown, unknown>);
    runInAction(() => this._trackedValues.push(trackedValue));
    return trackedValue as ObservablePageValue<A>;
  }

  /** Called when the web page may have changed. */
  onPageContentMayHaveChanged() {
    this._pageChangedAt = performance.now();
    this._retryPauseMs = readDelayMs;
    this._hasPageChangedDuringRead = true;
    // Reads new content soon, instead of waiting for the pending read for late content.
    if (this._lateReadCount > 0) {
      clearTimeout(this._readTimer);
      this._readTimer = undefined;
    }
    this._lateReadCount = 0;
    this._scheduleRead();
  }

  dispose() {
    for (const stop of this._reactionDisposers) stop();
    clearTimeout(this._readTimer);
    this._trackedValues.clear();
  }

  private get _trackedValuesForCurrentPage() {
    const { currentGamePage } = this._page;
    return this._trackedValues.filter(
      ({ source: { gamePages, isEnabled } }) =>
        currentGamePage && gamePages.includes(currentGamePage.kind) && isEnabled?.() !== false,
    );
  }

  private _scheduleRead(pauseMs = this._retryPauseMs) {
    if (this._isReading || this._readTimer !== undefined || this._trackedValuesForCurrentPage.length === 0) return;
    this._readTimer = setTimeout(() => {
      this._readTimer = undefined;
      unawaited(this._readNeededValues(), "reading the page");
    }, pauseMs);
  }

  private async _readNeededValues() {
    const activeValues = this._trackedValuesForCurrentPage;
    if (activeValues.length === 0) return;
    const { currentUrl } = this._page;
    this._isReading = true;
    this._hasPageChangedDuringRead = false;
    const response = await this._page.runScript(createReadScript(activeValues, currentUrl)).finally(() => {
      this._isReading = false;
    });
    const isSamePage = currentUrl === this._page.currentUrl;
    const results = isSamePage && Array.isArray(response) ? (response as { it?: unknown }[]) : [];
    let isValueMissing = false;
    activeValues.forEach((trackedValue, index) => {
      const result = results[index];
      if (result && "it" in result) trackedValue.setValue(result.it, currentUrl);
      else {
        isValueMissing = true;
        // Resets a value that was read at another address, as the new page may never show it.
        if (result && trackedValue.sourceUrl !== currentUrl) trackedValue.setValue(null);
        // Counts the value as missing only after a response. Without one, the web page may be unchanged.
        else if (isSamePage && response !== undefined) trackedValue.resetIfMissingTooLong();
      }
    });
    if (isValueMissing && performance.now() - this._pageChangedAt < maxTotalRetryMs) {
      this._retryPauseMs = Math.min(maxRetryPauseMs, this._retryPauseMs * 1.5);
      this._scheduleRead();
    } else if (this._hasPageChangedDuringRead) {
      this._scheduleRead();
    } else if (this._lateReadCount < lateReadDelaysMs.length) {
      this._scheduleRead(lateReadDelaysMs[this._lateReadCount++]);
    }
  }
}

/** Builds the script that reads all needed values. Addresses with and without a final "#" are treated as equal. */
const createReadScript = (trackedValues: readonly TrackedPageValue[], url: string) => `(() => {
  const removeHash = (address) => address.replace(/#$/, "");
  if (removeHash(location.href) !== removeHash(${JSON.stringify(url)})) return null;
  const readSafely = (read) => {
    try {
      const it = read();
      return it === undefined ? {} : { it };
    } catch {
      return {};
    }
  };
  return [${trackedValues
    .map(
      ({ source: { readValue, getArgument } }) =>
        `readSafely(() => (${readValue})(${JSON.stringify(getArgument?.()) ?? ""}))`,
    )
    .join(", ")}];
})()`;
