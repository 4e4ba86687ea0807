import { makeAutoObservable, observableRef } from "mobx";

/** A line of console output. It begins with the mark of its kind, except after a blank line within a message. */
export interface TerminalLine {
  id: number;
  text: string;
}

const mostLines = 5000;
/** Wait before new lines are shown, because web pages often write many at once. */
const gatherMs = 50;
const isMarked = /^\[(IN|OUT|ERR)\]/;

/** Console output of one tab's web pages, and the code that the user ran there. */
class Terminal {
  /** Lines to show, newest first. */
  lines: readonly TerminalLine[] = [];
  /** All lines, oldest first, so that adding a line is fast. */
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

/** The console output of all tabs, by tab id. Stays available when a tab's web page crashes. */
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
  /** Returns the whole output as text, newest line first. */
  getTerminal(tabUid: string): string {
    return this.linesOf(tabUid)
      .map(({ text }) => text)
      .join("\n\n");
  }
  clearTerminal(tabUid: string) {
    this._terminals.get(tabUid)?.clear();
  }
  /** Deletes the output of a closed tab. */
  forget(tabUid: string) {
    this._terminals.delete(tabUid);
  }
  forgetAll() {
    this._terminals.clear();
  }
}
