import { taskTicker } from "./clock.ts";

const minPauseSeconds = 5;
const maxPauseSeconds = 600;

/** Repeats failed work after a pause, which doubles with each failure from 5 seconds up to 10 minutes. */
export class Retries {
  private readonly _work: () => unknown;
  private _pauseSeconds = minPauseSeconds;
  private _cancelNextRetry: () => void = () => undefined;

  constructor(work: () => unknown) {
    this._work = work;
  }

  /** Runs the work again after the pause. To be called after each failure. */
  scheduleRetry() {
    this._cancelNextRetry();
    this._cancelNextRetry = taskTicker.runEverySeconds(this._pauseSeconds, () => {
      this._cancelNextRetry();
      return this._work();
    });
    this._pauseSeconds = Math.min(this._pauseSeconds * 2, maxPauseSeconds);
  }

  /**
   * Cancels the next attempt and resets the pause. To be called after a success, or when the work is no longer needed.
   */
  cancelRetries() {
    this._cancelNextRetry();
    this._pauseSeconds = minPauseSeconds;
  }
}
