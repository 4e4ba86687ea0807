import { makeAutoObservable, observableRef } from "mobx";

/** A line begins with the mark of its kind, but for what follows a blank line within a message. */
export interface TerminalLine {
  id: number;
  text: string;
}

const mostLines = 5000;
/** Pages write many lines at once: they are drawn together. */
const gatherMs = 50;
const isMarked = /^\[(IN|OUT|ERR)\]/;

/** What one tab's pages wrote into their console, and what the player ran there. */
class Terminal {
  /** Newest first. */
  lines: readonly TerminalLine[] = [];
  /** Oldest first: it is cheap to add to. */
  private _all: TerminalLine[] = [];
  private _count = 0;
  private _timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    makeAutoObservable<Terminal, "_all" | "_count" | "_timer">(
      this,
      { lines: observableRef, _all: false, _count: false, _timer: false },
      { autoBind: true },
    );
  }

  add(entry: string) {
    const texts = entry.split("\n\n").filter((text) => text !== "");
    for (const text of texts.reverse()) this._all.push({ id: this._count++, text });
    if (this._all.length > 2 * mostLines) this._all = this._all.slice(-mostLines);
    this._timer ??= setTimeout(this._show, gatherMs);
  }
  private _show() {
    this._timer = undefined;
    this._all = this._all.slice(-mostLines);
    this.lines = this._all.toReversed();
  }

  clear() {
    clearTimeout(this._timer);
    this._all = [];
    this._show();
  }
}

/** The browser's terminals, by the tab's uid: what was written outlives the page that broke over it. */
export class TerminalProvider {
  private readonly _terminals = new Map<string, Terminal>();

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  addInstruction(tabUid: string, text: string, { isError = false } = {}) {
    const mark = isError ? "[ERR] ! " : isMarked.test(text) ? "" : "[OUT] < ";
    const terminal = this._terminals.get(tabUid) ?? new Terminal();
    this._terminals.set(tabUid, terminal);
    terminal.add(mark + text);
  }

  linesOf(tabUid: string): readonly TerminalLine[] {
    return this._terminals.get(tabUid)?.lines ?? [];
  }
  /** All of it, newest first. */
  getTerminal(tabUid: string): string {
    return this.linesOf(tabUid)
      .map(({ text }) => text)
      .join("\n\n");
  }
  clearTerminal(tabUid: string) {
    this._terminals.get(tabUid)?.clear();
  }
  /** The tab is closed. */
  forget(tabUid: string) {
    this._terminals.delete(tabUid);
  }
  forgetAll() {
    this._terminals.clear();
  }
}
