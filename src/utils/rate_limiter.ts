/** Rate limiter: allows `maxBurst` actions in a row, and from then on one per interval. */
export class RateLimiter {
  private readonly _maxBurst: number;
  private readonly _refillIntervalMs: number;
  /** When the whole burst is available again, by `performance.now()`. */
  private _fullBurstAvailableAt = 0;

  constructor(maxBurst: number, intervalMs: number) {
    this._maxBurst = maxBurst;
    this._refillIntervalMs = intervalMs;
  }

  tryAcquire(): boolean {
    const now = performance.now();
    const nextFullAt = Math.max(this._fullBurstAvailableAt, now) + this._refillIntervalMs;
    if (nextFullAt - now > this._maxBurst * this._refillIntervalMs) return false;
    this._fullBurstAvailableAt = nextFullAt;
    return true;
  }
}
