/** Lets a page do something `most` times in a row, and from then on once in `everyMs`. */
export class Allowance {
  private readonly _most: number;
  private readonly _everyMs: number;
  /** When all of it will be there again. */
  private _fullAt = 0;

  constructor(most: number, everyMs: number) {
    this._most = most;
    this._everyMs = everyMs;
  }

  take(): boolean {
    const now = performance.now();
    const next = Math.max(this._fullAt, now) + this._everyMs;
    if (next - now > this._most * this._everyMs) return false;
    this._fullAt = next;
    return true;
  }
}
