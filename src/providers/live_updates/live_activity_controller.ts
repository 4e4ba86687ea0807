import { reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import type { LiveUpdate, LiveUpdateKind } from "../../platform/live_updates.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

/** Returns the live update that fits the user's status: the one already shown, a new one, or null for none. */
export type ChooseLiveUpdate = (status: StatusObservable, shownUpdate: LiveUpdate | null) => LiveUpdate | null;

/**
 * Manages one kind of live update while its setting is on. A live update is a quiet notification that counts down a
 * flight or a race. The client decides from the user's status what is shown. The host
 * (`host/services/live_updates.ts`) stores the live update, changes its text at the landing and removes it at the end,
 * even if no client is open.
 */
export class LiveActivityController {
  private readonly _kind: LiveUpdateKind;
  private readonly _chooseUpdate: ChooseLiveUpdate;
  private _currentUpdate: LiveUpdate | null = null;
  private _stopMonitoring: (() => void) | undefined;
  /** The last queued step. Steps run one after the other, so that a late response can't bring back an ended update. */
  private _lastQueuedStepPromise: Promise<void> = Promise.resolve();

  constructor(kind: LiveUpdateKind, chooseUpdate: ChooseLiveUpdate) {
    this._kind = kind;
    this._chooseUpdate = chooseUpdate;
  }

  /** Starts to watch the user's status and to show live updates for it. */
  activate(): Promise<void> {
    if (this._stopMonitoring) return this._lastQueuedStepPromise;
    const status = the("OwnStatusController");
    const stopFunctions = [
      status.keepStatusUpdated(),
      reaction(
        () => status.statusObservable,
        () => this._queueStep(this._updateFromStatus),
      ),
      platform().on("liveUpdate", ({ kind, update }) => {
        if (kind === this._kind && !update?.isTest) this._currentUpdate = update;
      }),
    ];
    this._stopMonitoring = () => {
      for (const stop of stopFunctions) stop();
    };
    return this._queueStep(async () => {
      // Loads the live update, which has continued while no page was open.
      this._currentUpdate = await platform().liveUpdates.getShownUpdate(this._kind);
      await this._updateFromStatus();
    });
  }

  deactivate(): Promise<void> {
    this._stopMonitoring?.();
    this._stopMonitoring = undefined;
    return this.endLiveUpdate();
  }

  /** Removes the live update, because the setting was turned off or another user has signed in. */
  endLiveUpdate(): Promise<void> {
    return this._queueStep(async () => {
      this._currentUpdate = null;
      await platform().liveUpdates.end(this._kind);
    });
  }

  private async _updateFromStatus() {
    const { statusObservable } = the("OwnStatusController");
    if (!this._stopMonitoring || !statusObservable) return;
    const newUpdate = this._chooseUpdate(statusObservable, this._currentUpdate);
    if (newUpdate === this._currentUpdate) return;
    const { liveUpdates } = platform();
    if (newUpdate === null) await liveUpdates.end(this._kind);
    const isUpdateOver = newUpdate !== null && (await liveUpdates.show(this._kind, newUpdate)) === "over";
    this._currentUpdate = isUpdateOver ? null : newUpdate;
  }

  /**
   * Runs a step after all earlier ones. A failed step is only logged, as the next change of the user's status repeats
   * it.
   */
  private _queueStep(step: () => Promise<void>): Promise<void> {
    this._lastQueuedStepPromise = this._lastQueuedStepPromise
      .then(() => step.call(this))
      .catch((error) => log(`${this._kind} live update: ${errorText(error)}`));
    return this._lastQueuedStepPromise;
  }
}
