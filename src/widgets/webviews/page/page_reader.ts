import { compareStructural, makeAutoObservable, observable, observableRef, reaction, runInAction } from "mobx";
import { unawaited } from "../../../utils/unawaited.ts";
import type { ToolPage } from "./page_module.ts";
import type { PageQuery, QueryResult } from "./page_query.ts";

/** Changes of the web page within this time cause only one read. */
const readDelayMs = 200;
/** How long values that the web page doesn't show yet are read again. */
const maxRetryMs = 30_000;
const maxRetryPauseMs = 1000;
/** Pause before one more read after a successful one, as a web page may draw new data a moment after fetching it. */
const secondReadDelayMs = 1000;
/** A value is kept for this long after the web page has stopped showing it, as the page may only be reloading. */
const maxMissingMs = 10_000;

class TrackedQuery implements QueryResult<unknown> {
  value: unknown = null;
  /** The address at which the value was read; empty if there is no value. */
  sourceUrl = "";
  /** Since when the web page hasn't shown the value any more; null if it does. */
  private _missingSince: number | null = null;
  readonly query: PageQuery<unknown, unknown>;

  constructor(query: PageQuery<unknown, unknown>) {
    this.query = query;
    makeAutoObservable<TrackedQuery, "_missingSince">(this, {
      value: observableRef,
      query: false,
      _missingSince: false,
    });
  }

  get isKnown() {
    return this.sourceUrl !== "";
  }

  setValue(value: unknown, sourceUrl = "") {
    this.sourceUrl = sourceUrl;
    this._missingSince = null;
    if (!compareStructural(this.value, value)) this.value = value;
  }

  onMissing() {
    this._missingSince ??= performance.now();
    if (performance.now() - this._missingSince > maxMissingMs) this.setValue(null);
  }
}

type ReadablePage = Pick<ToolPage, "currentUrl" | "game" | "runScript">;

/**
 * Reads the values that the app's tools need from a web page. One script reads them all after each change. Results are
 * ignored if another page was opened meanwhile.
 */
export class PageReader {
  private readonly _page: ReadablePage;
  private readonly _queries = observable.array<TrackedQuery>([], { deep: false });
  private readonly _stopReactions: readonly (() => void)[];
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _isReading = false;
  /** Whether something changed while the web page was being read. */
  private _isStale = false;
  private _needsSecondRead = false;
  private _changedAt = 0;
  private _retryPauseMs = readDelayMs;

  constructor(page: ReadablePage) {
    this._page = page;
    this._stopReactions = [
      reaction(
        () => page.game,
        () => {
          for (const query of this._queries) query.setValue(null);
          this.onPageChanged();
        },
        { equals: compareStructural },
      ),
      // Reads the open page again when a tool is switched on.
      reaction(() => this._activeQueries.length, this.onPageChanged.bind(this)),
    ];
  }

  query<A, G>(query: PageQuery<A, G>): QueryResult<A> {
    const trackedQuery = new TrackedQuery(query as PageQuery<unknown, unknown>);
    runInAction(() => this._queries.push(trackedQuery));
    return trackedQuery as QueryResult<A>;
  }

  /** Called when the web page may have changed. */
  onPageChanged() {
    this._changedAt = performance.now();
    this._retryPauseMs = readDelayMs;
    this._isStale = true;
    this._needsSecondRead = true;
    this._scheduleRead();
  }

  dispose() {
    for (const stop of this._stopReactions) stop();
    clearTimeout(this._timer);
    this._queries.clear();
  }

  private get _activeQueries() {
    const { game } = this._page;
    return this._queries.filter(
      ({ query: { gamePages: on, isEnabled: isWanted } }) => game && on.includes(game.name) && isWanted?.() !== false,
    );
  }

  private _scheduleRead(pauseMs = this._retryPauseMs) {
    if (this._isReading || this._timer !== undefined || this._activeQueries.length === 0) return;
    this._timer = setTimeout(() => {
      this._timer = undefined;
      unawaited(this._read(), "reading the page");
    }, pauseMs);
  }

  private async _read() {
    const activeQueries = this._activeQueries;
    if (activeQueries.length === 0) return;
    const { currentUrl } = this._page;
    this._isReading = true;
    this._isStale = false;
    const answers = await this._page.runScript(createReadScript(activeQueries, currentUrl)).finally(() => {
      this._isReading = false;
    });
    const isSamePage = currentUrl === this._page.currentUrl;
    const results = isSamePage && Array.isArray(answers) ? (answers as { it?: unknown }[]) : [];
    let isWaiting = false;
    activeQueries.forEach((query, index) => {
      const result = results[index];
      if (result && "it" in result) query.setValue(result.it, currentUrl);
      else {
        isWaiting = true;
        // The address has changed, so the new page may never show the old value.
        if (result && query.sourceUrl !== currentUrl) query.setValue(null);
        // Without any response, the host can't be reached and the web page may be unchanged.
        else if (isSamePage && answers !== undefined) query.onMissing();
      }
    });
    if (isWaiting && performance.now() - this._changedAt < maxRetryMs) {
      this._retryPauseMs = Math.min(maxRetryPauseMs, this._retryPauseMs * 1.5);
      this._scheduleRead();
    } else if (this._isStale) {
      this._scheduleRead();
    } else if (this._needsSecondRead) {
      this._needsSecondRead = false;
      this._scheduleRead(secondReadDelayMs);
    }
  }
}

/** Builds the script that reads all needed values. Addresses with and without a final "#" are treated as equal. */
const createReadScript = (due: readonly TrackedQuery[], url: string) => `(() => {
  const bare = (address) => address.replace(/#$/, "");
  if (bare(location.href) !== bare(${JSON.stringify(url)})) return null;
  const told = (read) => {
    try {
      const it = read();
      return it === undefined ? {} : { it };
    } catch {
      return {};
    }
  };
  return [${due
    .map(({ query: { read, getArgument: given } }) => `told(() => (${read})(${JSON.stringify(given?.()) ?? ""}))`)
    .join(", ")}];
})()`;
