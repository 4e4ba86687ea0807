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
  isWaiting = false;
  private _unblocking: Promise<void> = Promise.resolve();
  private _refusals = 0;
  private _blockedAt = 0;
  private _lastPassedAt = 0;
  private _lastTurn: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_unblocking" | "_refusals" | "_blockedAt" | "_lastPassedAt" | "_lastTurn">(this, {
      _unblocking: false,
      _refusals: false,
      _blockedAt: false,
      _lastPassedAt: false,
      _lastTurn: false,
    });
  }

  /**
   * Resolves when the caller may send its request. The interval and the permission are read only then, as both may
   * change.
   */
  waitForTurn(getIntervalMs: () => number, canSend: () => boolean): Promise<void> {
    this._lastTurn = this._lastTurn.then(async () => {
      // The clock may have been set back since the last request.
      const remainingMs = Math.min(getIntervalMs(), this._lastPassedAt + getIntervalMs() - clock.now());
      if (remainingMs > 0) await pause(remainingMs / 1000);
      await this.waitUntilUnblocked();
      while (!canSend()) {
        this._setWaiting(true);
        await pause(1);
        await this.waitUntilUnblocked();
      }
      this._setWaiting(false);
      this._lastPassedAt = clock.now();
    });
    return this._lastTurn;
  }

  async waitUntilUnblocked() {
    while (this.isBlocked) await this._unblocking;
  }
  private _setWaiting(isWaiting: boolean) {
    this.isWaiting = isWaiting;
  }

  onSuccess() {
    this._refusals = 0;
  }

  /**
   * Requests that were sent together are refused together, which counts as one refusal. `askedAt`: when the request was
   * sent.
   */
  onRefused(askedAt: number) {
    if (this.isBlocked || askedAt < this._blockedAt) return;
    const seconds = backOffSeconds[Math.min(this._refusals++, backOffSeconds.length - 1)]!;
    this.isBlocked = true;
    this._blockedAt = clock.now();
    this._unblocking = pause(seconds).then(() =>
      runInAction(() => {
        this.isBlocked = false;
      }),
    );
  }
}
