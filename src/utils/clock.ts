import { errorText, log } from "./log.ts";

/**
 * The clock of client and host, for all times and durations of the game, schedules and cooldowns. Tests and the local
 * game can set and step the clock. `Date.now()` is only for measuring how long the program itself takes.
 */
class Clock {
  private _offsetMs = 0;
  private _stoppedAt: number | undefined;
  private readonly _adjustmentListeners = new Set<() => void>();

  /** Returns the current time in epoch milliseconds. */
  now(): number {
    return this.nowWithoutOffset() + this._offsetMs;
  }
  /**
   * Returns the time in epoch milliseconds without the offset. For durations that the frequent small corrections of the
   * offset must not change.
   */
  nowWithoutOffset(): number {
    return this._stoppedAt ?? Date.now();
  }
  getEpochSeconds(): number {
    return Math.floor(this.now() / 1000);
  }
  date(): Date {
    return new Date(this.now());
  }
  /**
   * Returns the milliseconds that have passed since `moment`, in epoch milliseconds. Returns infinity for a moment in
   * the future: the clock was set back since, so data from that moment must not count as fresh.
   */
  getMsSince(moment: number): number {
    const elapsedMs = this.now() - moment;
    return elapsedMs >= 0 ? elapsedMs : Number.POSITIVE_INFINITY;
  }
  get offsetMs() {
    return this._offsetMs;
  }

  /** Sets how many milliseconds this clock is ahead of the machine's clock. */
  setOffset(milliseconds: number) {
    this._offsetMs = milliseconds;
    this._notifyAdjustmentListeners();
  }
  /** For tests: stops the clock at this time, in epoch milliseconds, until `step` is called. */
  stopAt(milliseconds: number) {
    this._offsetMs = 0;
    this._stoppedAt = milliseconds;
    this._notifyAdjustmentListeners();
  }
  step(milliseconds: number) {
    if (this._stoppedAt === undefined) this._offsetMs += milliseconds;
    else this._stoppedAt += milliseconds;
    this._notifyAdjustmentListeners();
  }
  /** Makes the clock follow the machine's clock again. */
  reset() {
    this._offsetMs = 0;
    this._stoppedAt = undefined;
    this._notifyAdjustmentListeners();
  }
  /**
   * Adds a listener that is called when the clock is set, stepped or stopped, not when time passes normally. Returns a
   * function that removes the listener.
   */
  addAdjustmentListener(listener: () => void): () => void {
    this._adjustmentListeners.add(listener);
    return () => this._adjustmentListeners.delete(listener);
  }
  private _notifyAdjustmentListeners() {
    for (const listener of this._adjustmentListeners) listener();
  }
}

export const clock = new Clock();

interface RepeatedTask {
  intervalMs: number;
  runsInWaitingClient: boolean;
  nextRunAt: number;
  run: () => unknown;
}

/**
 * Runs callbacks at regular intervals, driven by one call of `tick` each second. Browsers slow down the timers of
 * hidden pages, so the client calls `tick` from a worker; the host uses an ordinary timer. Tests call `tick` after
 * stepping the clock.
 */
class TaskTicker {
  /** Whether the user works with another client. Only tasks that sound alarms then run in this one. */
  isClientWaiting = false;
  private readonly _tasks = new Set<RepeatedTask>();

  /** Runs the callback every `seconds`, first after one interval. Returns a function that stops the repetition. */
  runEverySeconds(seconds: number, run: () => unknown, { runsInWaitingClient = false } = {}): () => void {
    const task = { intervalMs: seconds * 1000, runsInWaitingClient, nextRunAt: clock.now() + seconds * 1000, run };
    this._tasks.add(task);
    return () => this._tasks.delete(task);
  }

  /** For tests: removes all callbacks, so that none from an earlier test runs. */
  removeAllCallbacks() {
    this._tasks.clear();
  }

  runDueTasks() {
    const now = clock.now();
    for (const task of [...this._tasks]) {
      if (this.isClientWaiting && !task.runsInWaitingClient) continue;
      // Skips callbacks that aren't due yet. A tick may come some milliseconds early or late. After the computer has
      // slept, each callback runs once, not once for every missed tick.
      if (now < task.nextRunAt - 250 && task.nextRunAt - now <= task.intervalMs) continue;
      task.nextRunAt =
        now - task.nextRunAt > task.intervalMs || task.nextRunAt - now > task.intervalMs
          ? now + task.intervalMs
          : task.nextRunAt + task.intervalMs;
      try {
        const taskResult = task.run();
        if (taskResult instanceof Promise) taskResult.catch((error) => log(`tick: ${errorText(error)}`));
      } catch (error) {
        log(`tick: ${errorText(error)}`);
      }
    }
  }
}

export const taskTicker = new TaskTicker();
