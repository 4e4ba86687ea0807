import { makeAutoObservable, observableRef } from "mobx";

/** A paragraph of console output. The first paragraph of each message begins with its kind: [IN], [OUT] or [ERR]. */
export interface TerminalLine {
  id: number;
  text: string;
}

const maxLines = 5000;
/** Wait before new lines are shown, because web pages often write many at once. */
const newLinesDisplayDelayMs = 50;
const messageKindRegex = /^\[(IN|OUT|ERR)\]/;

/** Console output of one tab's web pages, and the code that the user ran there. */
class Terminal {
  /** Lines to show, newest first. */
  linesNewestFirst: readonly TerminalLine[] = [];
  /** All lines, oldest first, so that adding a line is fast. */
  #linesOldestFirst: TerminalLine[] = [];
  #nextLineId = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    makeAutoObservable(this, { linesNewestFirst: observableRef }, { autoBind: true });
  }

  addOutput(entry: string) {
    const paragraphs = entry.split("\n\n").filter((text) => text !== "");
    for (const text of paragraphs.reverse()) this.#linesOldestFirst.push({ id: this.#nextLineId++, text });
    if (this.#linesOldestFirst.length > 2 * maxLines) this.#linesOldestFirst = this.#linesOldestFirst.slice(-maxLines);
    this.#timer ??= setTimeout(this._showLines, newLinesDisplayDelayMs);
  }
  private _showLines() {
    this.#timer = undefined;
    this.#linesOldestFirst = this.#linesOldestFirst.slice(-maxLines);
    this.linesNewestFirst = this.#linesOldestFirst.toReversed();
  }

  clearOutput() {
    clearTimeout(this.#timer);
    this.#linesOldestFirst = [];
    this._showLines();
  }
}

/** The console output of all tabs, by tab id. Stays available when a tab's web page crashes. */
export class TerminalProvider {
  private readonly _terminalsByTabId = new Map<string, Terminal>();

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** Adds text to a tab's console output: a message from the web page, or code that the user ran there. */
  addInstruction(tabUid: string, text: string, { isError = false } = {}) {
    const prefix = isError ? "[ERR] ! " : messageKindRegex.test(text) ? "" : "[OUT] < ";
    const terminal = this._terminalsByTabId.get(tabUid) ?? new Terminal();
    this._terminalsByTabId.set(tabUid, terminal);
    terminal.addOutput(prefix + text);
  }

  getLinesNewestFirst(tabUid: string): readonly TerminalLine[] {
    return this._terminalsByTabId.get(tabUid)?.linesNewestFirst ?? [];
  }
  /** Returns the whole output as text, newest line first. */
  getTerminal(tabUid: string): string {
    return this.getLinesNewestFirst(tabUid)
      .map(({ text }) => text)
      .join("\n\n");
  }
  clearTerminal(tabUid: string) {
    this._terminalsByTabId.get(tabUid)?.clearOutput();
  }
  /** Deletes the output of a closed tab. */
  removeTerminal(tabUid: string) {
    this._terminalsByTabId.delete(tabUid);
  }
  removeAllTerminals() {
    this._terminalsByTabId.clear();
  }
}
