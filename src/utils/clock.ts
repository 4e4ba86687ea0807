import { errorText, log } from "./log.ts";

/**
 * The one clock of page and host. Use it for every moment and every span that the game, a schedule or a cooldown means;
 * the local game and tests set and step it. `Date.now()` is only for measuring how long the program itself takes.
 */
class Clock {
  private _offset = 0;
  private _stoppedAt: number | undefined;
  private readonly _moved = new Set<() => void>();

  /** Milliseconds since the epoch. */
  now(): number {
    return (this._stoppedAt ?? Date.now()) + this._offset;
  }
  seconds(): number {
    return Math.floor(this.now() / 1000);
  }
  date(): Date {
    return new Date(this.now());
  }
  /**
   * Milliseconds since that moment. Without end when it lies ahead: it was noted before the clock was set back, and
   * nothing from then counts as fresh.
   */
  since(moment: number): number {
    const passed = this.now() - moment;
    return passed >= 0 ? passed : Number.POSITIVE_INFINITY;
  }
  get offset() {
    return this._offset;
  }

  /** How far this clock runs ahead of the machine's. */
  setOffset(milliseconds: number) {
    this._offset = milliseconds;
    this._tell();
  }
  /** Tests: stands still at this moment until it is stepped. */
  stopAt(milliseconds: number) {
    this._offset = 0;
    this._stoppedAt = milliseconds;
    this._tell();
  }
  step(milliseconds: number) {
    if (this._stoppedAt === undefined) this._offset += milliseconds;
    else this._stoppedAt += milliseconds;
    this._tell();
  }
  /** Runs with the machine's clock again. */
  reset() {
    this._offset = 0;
    this._stoppedAt = undefined;
    this._tell();
  }
  /** Called when the clock was set, not when time just goes by: whoever waits for a moment looks again. */
  onMoved(listener: () => void): () => void {
    this._moved.add(listener);
    return () => this._moved.delete(listener);
  }
  private _tell() {
    for (const listener of this._moved) listener();
  }
}

export const clock = new Clock();

interface Beat {
  every: number;
  next: number;
  run: () => unknown;
}

/**
 * One shared heartbeat, once a second. Browsers slow the timers of hidden pages, so the page drives it from a worker
 * and the host from an ordinary timer. Tests call `beat` after stepping the clock.
 */
class Ticker {
  private readonly _beats = new Set<Beat>();

  /** Runs the callback every so many seconds of the clock, first after that many. Returns how to stop it. */
  every(seconds: number, run: () => unknown): () => void {
    const beat = { every: seconds * 1000, next: clock.now() + seconds * 1000, run };
    this._beats.add(beat);
    return () => this._beats.delete(beat);
  }

  /** Tests: nothing of an earlier one goes on. */
  forget() {
    this._beats.clear();
  }

  beat() {
    const now = clock.now();
    for (const beat of [...this._beats]) {
      // A beat may come some milliseconds early or late; after a long sleep each callback runs once, not once for every beat missed.
      if (now < beat.next - 250 && beat.next - now <= beat.every) continue;
      beat.next =
        now - beat.next > beat.every || beat.next - now > beat.every ? now + beat.every : beat.next + beat.every;
      try {
        const result = beat.run();
        if (result instanceof Promise) result.catch((error) => log(`tick: ${errorText(error)}`));
      } catch (error) {
        log(`tick: ${errorText(error)}`);
      }
    }
  }
}

export const ticker = new Ticker();
