import { onClientHiddenOrClosed } from "../utils/client_leave.ts";
import { taskTicker } from "../utils/clock.ts";
import { unawaited } from "../utils/unawaited.ts";

/**
 * Time between two writes. Each one writes the whole list, which has megabytes for thousands of players, and refreshing
 * them takes up to an hour.
 */
const saveIntervalSeconds = 30;

/** Saves a list that changes often. Only one write runs at a time; changes made meanwhile are saved by the next one. */
export class ListSaver {
  private readonly _writeList: () => Promise<void>;
  private readonly _nameInLog: string;
  private _hasChanges = false;
  private _currentWrite: Promise<void> | null = null;
  private _cancelTimer: (() => void) | undefined;

  constructor(name: string, write: () => Promise<void>) {
    this._nameInLog = name;
    this._writeList = write;
    onClientHiddenOrClosed(this._saveOnLeave);
  }

  /** Saves the list within 30 seconds. For changes that the user didn't make by hand. */
  saveLater() {
    this._hasChanges = true;
    this._cancelTimer ??= taskTicker.runEverySeconds(saveIntervalSeconds, () =>
      unawaited(this.saveNow(), this._nameInLog),
    );
  }

  saveNow(): Promise<void> {
    this._cancelTimer?.();
    this._cancelTimer = undefined;
    this._hasChanges = true;
    this._currentWrite ??= this._writeUntilUnchanged().finally(() => {
      this._currentWrite = null;
    });
    return this._currentWrite;
  }

  /** Writes at once when the client closes, without waiting for a write that is still running. */
  private readonly _saveOnLeave = () => {
    if (!this._hasChanges) return;
    this._hasChanges = false;
    unawaited(this._writeList(), this._nameInLog);
  };

  /** Writes the list, and again if it has changed meanwhile. */
  private async _writeUntilUnchanged() {
    while (this._hasChanges) {
      this._hasChanges = false;
      await this._writeList();
    }
  }
}
