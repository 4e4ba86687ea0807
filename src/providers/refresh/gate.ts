import { makeAutoObservable, runInAction } from "mobx";
import { clock } from "../../utils/clock.ts";
import { pause } from "../../utils/pause.ts";

/** From one refusal to the next: together they outlast the minute that the game counts. */
const backOffSeconds = [5, 10, 20, 30];

/** Lets questions to the game through one after the other, and none while the game has had enough. */
export class Gate {
  /** The game has had enough for the moment. */
  isShut = false;
  /** Whoever is next leaves the game's answers to what the player looks at. */
  isWaiting = false;
  private _opening: Promise<void> = Promise.resolve();
  private _refusals = 0;
  private _shutAt = 0;
  private _last = 0;
  private _turn: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_opening" | "_refusals" | "_shutAt" | "_last" | "_turn">(this, {
      _opening: false,
      _refusals: false,
      _shutAt: false,
      _last: false,
      _turn: false,
    });
  }

  /** Settles when it is the caller's turn. How long that is after the last one, and whether it may go, is asked only then. */
  pass(every: () => number, mayGo: () => boolean): Promise<void> {
    this._turn = this._turn.then(async () => {
      // The clock may have been set back meanwhile.
      const left = Math.min(every(), this._last + every() - clock.now());
      if (left > 0) await pause(left / 1000);
      await this.opened();
      while (!mayGo()) {
        this._setWaiting(true);
        await pause(1);
        await this.opened();
      }
      this._setWaiting(false);
      this._last = clock.now();
    });
    return this._turn;
  }

  async opened() {
    while (this.isShut) await this._opening;
  }
  private _setWaiting(isWaiting: boolean) {
    this.isWaiting = isWaiting;
  }

  answered() {
    this._refusals = 0;
  }

  /** `askedAt`: questions that were on their way together are refused together, and that counts once. */
  refused(askedAt: number) {
    if (this.isShut || askedAt < this._shutAt) return;
    const seconds = backOffSeconds[Math.min(this._refusals++, backOffSeconds.length - 1)]!;
    this.isShut = true;
    this._shutAt = clock.now();
    this._opening = pause(seconds).then(() =>
      runInAction(() => {
        this.isShut = false;
      }),
    );
  }
}
