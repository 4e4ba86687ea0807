import { ticker } from "../utils/clock.ts";
import { unawaited } from "../utils/unawaited.ts";
import { whenLeaving } from "../utils/when_leaving.ts";

/**
 * The whole list is written each time, megabytes for thousands of players, and a refresh of them takes an hour: what it
 * brings can wait for the next.
 */
const pauseSeconds = 30;

/** Writes a list that changes often: one write at a time, and what changes meanwhile goes with the next. */
export class LateWriter {
  private readonly _write: () => Promise<void>;
  private readonly _name: string;
  private _isDue = false;
  private _writing: Promise<void> | null = null;
  private _stopWaiting: (() => void) | undefined;

  constructor(name: string, write: () => Promise<void>) {
    this._name = name;
    this._write = write;
    whenLeaving(this._hurry);
  }

  /** For what nobody entered by hand. */
  later() {
    this._isDue = true;
    this._stopWaiting ??= ticker.every(pauseSeconds, () => unawaited(this.now(), this._name));
  }

  now(): Promise<void> {
    this._stopWaiting?.();
    this._stopWaiting = undefined;
    this._isDue = true;
    this._writing ??= this._writeAll().finally(() => {
      this._writing = null;
    });
    return this._writing;
  }

  /** There is no time to wait for the write under way. */
  private readonly _hurry = () => {
    if (!this._isDue) return;
    this._isDue = false;
    unawaited(this._write(), this._name);
  };

  private async _writeAll() {
    while (this._isDue) {
      this._isDue = false;
      await this._write();
    }
  }
}
