import { makeAutoObservable, runInAction } from "mobx";
import { clock } from "../../utils/clock.ts";
import { pause } from "../../utils/pause.ts";

/**
 * Pauses after successive "too many requests" errors. Together they outlast the minute over which the game counts
 * requests.
 */
const backOffSeconds = [5, 10, 20, 30];

/** Spaces out requests to the game, and holds them back after a "too many requests" error. */
export class RequestGate {
  /** Whether requests are held back because the game refused one as too many. */
  isBlocked = false;
  /** Whether the next request waits so that the page in front has enough of the request limit left. */
  isYieldingToVisiblePage = false;
  private _whenUnblocked: Promise<void> = Promise.resolve();
  private _refusalCount = 0;
  private _blockedAt = 0;
  private _lastRequestAt = 0;
  private _whenQueueIsEmpty: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<
      this,
      "_whenUnblocked" | "_refusalCount" | "_blockedAt" | "_lastRequestAt" | "_whenQueueIsEmpty"
    >(this, {
      _whenUnblocked: false,
      _refusalCount: false,
      _blockedAt: false,
      _lastRequestAt: false,
      _whenQueueIsEmpty: false,
    });
  }

  /**
   * Resolves when the caller may send its request. The interval and the permission are read only then, as both may
   * change.
   */
  waitForTurn(getIntervalMs: () => number, canSend: () => boolean): Promise<void> {
    this._whenQueueIsEmpty = this._whenQueueIsEmpty.then(async () => {
      // Waits for one interval at most, because the clock may have been set back since the last request.
      const remainingMs = Math.min(getIntervalMs(), this._lastRequestAt + getIntervalMs() - clock.now());
      if (remainingMs > 0) await pause(remainingMs / 1000);
      await this.waitUntilUnblocked();
      while (!canSend()) {
        this._setYielding(true);
        await pause(1);
        await this.waitUntilUnblocked();
      }
      this._setYielding(false);
      this._lastRequestAt = clock.now();
    });
    return this._whenQueueIsEmpty;
  }

  async waitUntilUnblocked() {
    while (this.isBlocked) await this._whenUnblocked;
  }
  private _setYielding(isWaiting: boolean) {
    this.isYieldingToVisiblePage = isWaiting;
  }

  onSuccess() {
    this._refusalCount = 0;
  }

  /**
   * Blocks further requests for some seconds after a refusal. Requests that were sent together are refused together,
   * which counts as one refusal. `sentAt` is the time of the refused request in epoch milliseconds.
   */
  onRefused(sentAt: number) {
    if (this.isBlocked || sentAt < this._blockedAt) return;
    const seconds = backOffSeconds[Math.min(this._refusalCount++, backOffSeconds.length - 1)]!;
    this.isBlocked = true;
    this._blockedAt = clock.now();
    this._whenUnblocked = pause(seconds).then(() =>
      runInAction(() => {
        this.isBlocked = false;
      }),
    );
  }
}
