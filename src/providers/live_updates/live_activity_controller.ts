import { reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import type { LiveUpdate, LiveUpdateKind } from "../../platform/live_updates.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

/** What should stand there by what the game tells: what is shown already, another one, or none. */
export type Choose = (status: StatusObservable, shown: LiveUpdate | null) => LiveUpdate | null;

/** Keeps one live update in step with the player's state while its switch is on. The host counts it down. */
export class LiveActivityController {
  private readonly _kind: LiveUpdateKind;
  private readonly _choose: Choose;
  private _shown: LiveUpdate | null = null;
  private _stop: (() => void) | undefined;
  /** One step after the other, so that no late answer brings back what was switched off. */
  private _work: Promise<void> = Promise.resolve();

  constructor(kind: LiveUpdateKind, choose: Choose) {
    this._kind = kind;
    this._choose = choose;
  }

  activate(): Promise<void> {
    if (this._stop) return this._work;
    const status = the("OwnStatusController");
    const stops = [
      status.startStatusColorRequests(),
      reaction(
        () => status.statusObservable,
        () => this._then(this._look),
      ),
      platform().on("liveUpdate", ({ kind, update }) => {
        if (kind === this._kind && !update?.isTest) this._shown = update;
      }),
    ];
    this._stop = () => {
      for (const stop of stops) stop();
    };
    return this._then(async () => {
      // It went on while no page was there.
      this._shown = await platform().liveUpdates.shown(this._kind);
      await this._look();
    });
  }

  deactivate(): Promise<void> {
    this._stop?.();
    this._stop = undefined;
    return this.end();
  }

  /** What is shown was another player's, or isn't wanted any more. */
  end(): Promise<void> {
    return this._then(async () => {
      this._shown = null;
      await platform().liveUpdates.end(this._kind);
    });
  }

  private async _look() {
    const { statusObservable } = the("OwnStatusController");
    if (!this._stop || !statusObservable) return;
    const next = this._choose(statusObservable, this._shown);
    if (next === this._shown) return;
    const { liveUpdates } = platform();
    if (next === null) await liveUpdates.end(this._kind);
    const isOver = next !== null && (await liveUpdates.show(this._kind, next)) === "over";
    this._shown = isOver ? null : next;
  }

  /** The next look at the player's state makes good what fails. */
  private _then(step: () => Promise<void>): Promise<void> {
    this._work = this._work
      .then(() => step.call(this))
      .catch((error) => log(`${this._kind} live update: ${errorText(error)}`));
    return this._work;
  }
}
