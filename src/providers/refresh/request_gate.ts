import { makeAutoObservable, runInAction } from "mobx";
import { clock } from "../../utils/clock.ts";
import { pauseForSeconds } from "../../utils/pause.ts";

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
  #whenUnblocked: Promise<void> = Promise.resolve();
  #refusalCount = 0;
  #blockedAt = 0;
  #lastRequestAt = 0;
  #whenQueueIsEmpty: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable(this);
  }

  /**
   * Puts the caller in a queue, and resolves when it may send its request: after the interval since the last request,
   * after any pause, and when `canSend` returns true. Both functions are called only at the caller's turn, because
   * their results may change.
   */
  waitForTurn(getIntervalMs: () => number, canSend: () => boolean): Promise<void> {
    this.#whenQueueIsEmpty = this.#whenQueueIsEmpty.then(async () => {
      // Waits for one interval at most, because the clock may have been set back since the last request.
      const remainingMs = Math.min(getIntervalMs(), this.#lastRequestAt + getIntervalMs() - clock.now());
      if (remainingMs > 0) await pauseForSeconds(remainingMs / 1000);
      await this.waitUntilUnblocked();
      while (!canSend()) {
        this._setYielding(true);
        await pauseForSeconds(1);
        await this.waitUntilUnblocked();
      }
      this._setYielding(false);
      this.#lastRequestAt = clock.now();
    });
    return this.#whenQueueIsEmpty;
  }

  async waitUntilUnblocked() {
    while (this.isBlocked) await this.#whenUnblocked;
  }
  private _setYielding(isYielding: boolean) {
    this.isYieldingToVisiblePage = isYielding;
  }

  resetRefusalCount() {
    this.#refusalCount = 0;
  }

  /**
   * Blocks further requests for some seconds after a refusal. Requests that were sent together are refused together,
   * which counts as one refusal. `sentAt` is the time of the refused request in epoch milliseconds.
   */
  onRefusedByGame(sentAt: number) {
    if (this.isBlocked || sentAt < this.#blockedAt) return;
    const seconds = backOffSeconds[Math.min(this.#refusalCount++, backOffSeconds.length - 1)]!;
    this.isBlocked = true;
    this.#blockedAt = clock.now();
    this.#whenUnblocked = pauseForSeconds(seconds).then(() =>
      runInAction(() => {
        this.isBlocked = false;
      }),
    );
  }
}
