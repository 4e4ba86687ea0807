import { makeAutoObservable, observable, runInAction } from "mobx";
import { errorText, log } from "../../utils/log.ts";
import { pause } from "../../utils/pause.ts";
import { ApiError } from "../api/api_error.ts";

/** Asks the game about one player and puts the answer where that player's record stands by then. Null: done. */
export type RefreshOne = (playerId: number) => Promise<ApiError | null>;

export type RefreshMark = "running" | "done" | "failed";

const tooManyRequests = 5;
/** After each of them the player is asked about once more: together they outlast the minute that the game counts. */
const backOffSeconds = [5, 10, 20, 30];
/** How long a card tells how it went. */
const shownMs = { done: 5_000, failed: 15_000 };

/** Many players, one after the other. */
export class RefreshRun {
  readonly total: number;
  updated = 0;
  failed = 0;
  isStopped = false;
  /** The game has had enough for the moment. */
  isHeldUp = false;
  /** Settles once nobody is asked about any more; it never fails. */
  finished: Promise<void> = Promise.resolve();
  private readonly _abort = new AbortController();

  constructor(total: number) {
    this.total = total;
    makeAutoObservable<this, "_abort">(this, { total: false, finished: false, _abort: false }, { autoBind: true });
  }

  get signal() {
    return this._abort.signal;
  }
  get done() {
    return this.updated + this.failed;
  }

  /** Whoever is being asked about is still finished. */
  stop() {
    this.isStopped = true;
    this._abort.abort();
  }
}

/** Brings saved players up to date, in the game's pace. Whoever is being asked about isn't asked about twice. */
export class PacedRefresh {
  /** How it goes, by player id. */
  private readonly _marks = observable.map<number, { state: RefreshMark }>([], { deep: false });
  private readonly _asked = new Map<number, Promise<ApiError | null>>();

  markOf(playerId: number): RefreshMark | undefined {
    return this._marks.get(playerId)?.state;
  }

  async one(playerId: number, refresh: RefreshOne): Promise<boolean> {
    this._mark(playerId, "running");
    const error = await this._ask(playerId, refresh);
    this._mark(playerId, error ? "failed" : "done");
    return error === null;
  }

  /** With a pause after each: the game counts the calls of a minute. */
  all(playerIds: readonly number[], refresh: RefreshOne, pauseSeconds = 0): RefreshRun {
    const run = new RefreshRun(playerIds.length);
    run.finished = this._run(run, [...playerIds], refresh, pauseSeconds);
    return run;
  }

  private async _run(run: RefreshRun, playerIds: number[], refresh: RefreshOne, pauseSeconds: number) {
    for (const playerId of playerIds) {
      if (run.isStopped) return;
      const isDone = await this.one(playerId, (id) => patiently(run, () => refresh(id)));
      runInAction(() => {
        if (isDone) run.updated++;
        else run.failed++;
      });
      if (pauseSeconds > 0 && run.done < run.total) await pause(pauseSeconds, run.signal);
    }
  }

  private _ask(playerId: number, refresh: RefreshOne): Promise<ApiError | null> {
    const known = this._asked.get(playerId);
    if (known) return known;
    const asked = refresh(playerId)
      .catch((error) => {
        log(`A player can't be refreshed: ${errorText(error)}`);
        return new ApiError({ errorId: 101, kuvoErrorDetails: errorText(error) });
      })
      .finally(() => this._asked.delete(playerId));
    this._asked.set(playerId, asked);
    return asked;
  }

  private _mark(playerId: number, state: RefreshMark) {
    const mark = { state };
    runInAction(() => this._marks.set(playerId, mark));
    if (state === "running") return;
    const forget = () => this._marks.get(playerId) === mark && this._marks.delete(playerId);
    setTimeout(() => runInAction(forget), shownMs[state]);
  }
}

async function patiently(run: RefreshRun, ask: () => Promise<ApiError | null>): Promise<ApiError | null> {
  let error = await ask();
  for (const seconds of backOffSeconds) {
    if (error?.errorId !== tooManyRequests || run.isStopped) break;
    runInAction(() => {
      run.isHeldUp = true;
    });
    await pause(seconds, run.signal);
    runInAction(() => {
      run.isHeldUp = false;
    });
    if (!run.isStopped) error = await ask();
  }
  return error;
}
