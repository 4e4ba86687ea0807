import { compareStructural, makeAutoObservable, observable, observableRef, reaction, runInAction } from "mobx";
import { unawaited } from "../../../utils/unawaited.ts";
import type { ToolPage } from "./page_module.ts";
import type { Answer, Question } from "./page_question.ts";

/** A burst of changes is one. */
const settleMs = 200;
/** How long a page may take to draw what is asked for. */
const patienceMs = 30_000;
const mostPauseMs = 1000;
/** What a page has got it may draw a moment later. */
const afterthoughtMs = 1000;
/** A page that no longer shows what it said may be loading again. Later it has lost it, or failed. */
const lostAfterMs = 10_000;

class Asked implements Answer<unknown> {
  answer: unknown = null;
  /** The address at which the page said it. */
  toldAt = "";
  /** Since when the page doesn't say it any more. */
  private _missedMs: number | null = null;
  readonly question: Question<unknown, unknown>;

  constructor(question: Question<unknown, unknown>) {
    this.question = question;
    makeAutoObservable<Asked, "_missedMs">(this, { answer: observableRef, question: false, _missedMs: false });
  }

  get isTold() {
    return this.toldAt !== "";
  }

  become(answer: unknown, toldAt = "") {
    this.toldAt = toldAt;
    this._missedMs = null;
    if (!compareStructural(this.answer, answer)) this.answer = answer;
  }

  miss() {
    this._missedMs ??= performance.now();
    if (performance.now() - this._missedMs > lostAfterMs) this.become(null);
  }
}

type ReadPage = Pick<ToolPage, "currentUrl" | "game" | "runScript">;

/**
 * Finds out what the app's tools want to know of a page: one small script asks for all of it, once a change. A page that
 * has gone elsewhere meanwhile isn't believed.
 */
export class PageReader {
  private readonly _page: ReadPage;
  private readonly _asked = observable.array<Asked>([], { deep: false });
  private readonly _stops: readonly (() => void)[];
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _isReading = false;
  /** Something changed while the page was being read. */
  private _isStale = false;
  private _hasAfterthought = false;
  private _changedMs = 0;
  private _pauseMs = settleMs;

  constructor(page: ReadPage) {
    this._page = page;
    this._stops = [
      reaction(
        () => page.game,
        () => {
          for (const asked of this._asked) asked.become(null);
          this.look();
        },
        { equals: compareStructural },
      ),
      // A tool that is switched on wants to know of the open page, too.
      reaction(() => this._due.length, this.look.bind(this)),
    ];
  }

  ask<A, G>(question: Question<A, G>): Answer<A> {
    const asked = new Asked(question as Question<unknown, unknown>);
    runInAction(() => this._asked.push(asked));
    return asked as Answer<A>;
  }

  /** The page may have changed. */
  look() {
    this._changedMs = performance.now();
    this._pauseMs = settleMs;
    this._isStale = true;
    this._hasAfterthought = true;
    this._schedule();
  }

  dispose() {
    for (const stop of this._stops) stop();
    clearTimeout(this._timer);
    this._asked.clear();
  }

  private get _due() {
    const { game } = this._page;
    return this._asked.filter(
      ({ question: { on, isWanted } }) => game && on.includes(game.name) && isWanted?.() !== false,
    );
  }

  private _schedule(pauseMs = this._pauseMs) {
    if (this._isReading || this._timer !== undefined || this._due.length === 0) return;
    this._timer = setTimeout(() => {
      this._timer = undefined;
      unawaited(this._read(), "reading the page");
    }, pauseMs);
  }

  private async _read() {
    const due = this._due;
    if (due.length === 0) return;
    const { currentUrl } = this._page;
    this._isReading = true;
    this._isStale = false;
    const answers = await this._page.runScript(scriptOf(due, currentUrl)).finally(() => {
      this._isReading = false;
    });
    const isSamePage = currentUrl === this._page.currentUrl;
    const known = isSamePage && Array.isArray(answers) ? (answers as { it?: unknown }[]) : [];
    let isWaiting = false;
    due.forEach((asked, place) => {
      const told = known[place];
      if (told && "it" in told) asked.become(told.it, currentUrl);
      else {
        isWaiting = true;
        // At another address the page may never have what it had.
        if (told && asked.toldAt !== currentUrl) asked.become(null);
        // Without any answer the host is away, and the page may be as it was.
        else if (isSamePage && answers !== undefined) asked.miss();
      }
    });
    if (isWaiting && performance.now() - this._changedMs < patienceMs) {
      this._pauseMs = Math.min(mostPauseMs, this._pauseMs * 1.5);
      this._schedule();
    } else if (this._isStale) {
      this._schedule();
    } else if (this._hasAfterthought) {
      this._hasAfterthought = false;
      this._schedule(afterthoughtMs);
    }
  }
}

/** Text that ends with "#" and text that doesn't are one page. */
const scriptOf = (due: readonly Asked[], url: string) => `(() => {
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
    .map(({ question: { read, given } }) => `told(() => (${read})(${JSON.stringify(given?.()) ?? ""}))`)
    .join(", ")}];
})()`;
