import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { ApiError } from "../api/api_error.ts";
import { RequestGate } from "./request_gate.ts";

/** Asks the game about one player and puts the answer where that player's record stands by then. Null: done. */
export type RefreshOne = (playerId: number) => Promise<ApiError | null>;

export type RefreshMark = "running" | "done" | "failed";

/** How fast many are asked about. */
export interface Pace {
  /** So many at once; without it one after the other. */
  atOnce?: number;
  /** From the beginning of one question to that of the next, in milliseconds. */
  everyMs?: number;
  /** After the first failure one after the other, and whoever failed is asked about once more at the end. */
  isThorough?: boolean;
  /** It does more than to refresh: what others ask about the same player doesn't do for it. */
  isOwn?: boolean;
}

/** The game's code for it. */
export const tooManyRequests = 5;
/** Of each player, while the game refuses. */
const mostTries = 5;
/** Once the game has had enough. */
export const slowMs = 1_200;
/** How long a card tells how it went. */
const shownMs = { done: 5_000, failed: 15_000 };
/** The same when all were read together. */
const touchedMs = 2_000;

/** Many players, in the game's pace. */
export class RefreshRun {
  readonly total: number;
  updated = 0;
  failed = 0;
  isStopped = false;
  /** Nobody is asked about beside another any more. */
  isSlow = false;
  /** What the game has said to one question and would say to all: it isn't asked any more. */
  answerForAll: ApiError | null = null;
  /** Why the last one who failed did. */
  failure: ApiError | null = null;
  /** Settles once nobody will be asked about any more; it never fails. */
  finished: Promise<void> = Promise.resolve();
  private readonly _gate: RequestGate;
  private readonly _pace: Pace;
  private readonly _stop = Promise.withResolvers<void>();

  constructor(total: number, pace: Pace, gate: RequestGate) {
    this.total = total;
    this._pace = pace;
    this._gate = gate;
    makeAutoObservable<this, "_gate" | "_pace" | "_stop">(
      this,
      {
        total: false,
        finished: false,
        answerForAll: observableRef,
        failure: false,
        _gate: false,
        _pace: false,
        _stop: false,
      },
      { autoBind: true },
    );
  }

  get done() {
    return this.updated + this.failed;
  }
  /** The game has had enough for the moment. */
  get isRefused() {
    return this._gate.isBlocked && !this.isStopped;
  }
  /** That, or it leaves the game's answers to what the player looks at. */
  get isHeldUp() {
    return (this._gate.isBlocked || this._gate.isWaiting) && !this.isStopped;
  }
  get isOwn() {
    return this._pace.isOwn === true;
  }
  get atOnce() {
    return this.isSlow ? 1 : (this._pace.atOnce ?? 1);
  }
  get asksNobody() {
    return this.isStopped || this.answerForAll !== null;
  }
  get everyMs() {
    const { everyMs = 0 } = this._pace;
    if (this.asksNobody) return 0;
    return this.isSlow ? Math.max(slowMs, everyMs) : everyMs;
  }
  get stopped(): Promise<void> {
    return this._stop.promise;
  }

  /** Answers that are on their way still count for their players. */
  stop() {
    this.isStopped = true;
    this._stop.resolve();
  }
  slowDown() {
    this.isSlow = true;
  }
  hear(error: ApiError | null) {
    if (error?.isForAll) this.answerForAll = error;
  }
  count(isDone: boolean) {
    if (isDone) this.updated++;
    else this.failed++;
  }
}

/** Brings saved players up to date, in the game's pace. Whoever is being asked about isn't asked about twice. */
export class PacedRefresh {
  /** How it goes, by player id. */
  private readonly _marks = observable.map<number, { state: RefreshMark }>([], { deep: false });
  private readonly _asked = new Map<number, Promise<ApiError | null>>();
  private readonly _gate = new RequestGate();

  markOf(playerId: number): RefreshMark | undefined {
    return this._marks.get(playerId)?.state;
  }

  /** The player waits for it: it takes no turn behind others. */
  async one(playerId: number, refresh: RefreshOne): Promise<boolean> {
    return (await this._one(playerId, refresh)) === true;
  }

  all(playerIds: readonly number[], refresh: RefreshOne, pace: Pace = {}): RefreshRun {
    const run = new RefreshRun(playerIds.length, pace, this._gate);
    run.finished = Promise.race([run.stopped, this._run(run, playerIds, refresh, pace.isThorough === true)]);
    return run;
  }

  /** They were read together with others: their cards tell it for a moment. */
  touched(playerIds: readonly number[]) {
    const free = playerIds.filter((playerId) => this.markOf(playerId) !== "running");
    this._mark(free, "done", touchedMs);
  }

  private async _run(run: RefreshRun, playerIds: readonly number[], refresh: RefreshOne, repeats: boolean) {
    const waiting = [...playerIds];
    const failed: number[] = [];
    const work = async (place: number) => {
      while (!run.isStopped && place < run.atOnce && waiting.length > 0) {
        const playerId = waiting.shift()!;
        const isDone = await this._one(playerId, refresh, run);
        if (isDone === null) return;
        if (isDone || !repeats) run.count(isDone);
        else {
          failed.push(playerId);
          run.slowDown();
        }
      }
    };
    await Promise.all(Array.from({ length: run.atOnce }, (_, place) => work(place)));
    if (failed.length > 0 && !run.isStopped) await this._run(run, failed, refresh, false);
  }

  /** Null: the run was stopped before the game had said anything. */
  private async _one(playerId: number, refresh: RefreshOne, run?: RefreshRun): Promise<boolean | null> {
    this._mark([playerId], "running");
    let error: ApiError | null = null;
    for (let tries = 0; tries < mostTries; tries++) {
      if (run) {
        await this._gate.waitForTurn(
          () => run.everyMs,
          () => run.asksNobody || (find("ApiCallerController")?.hasRoom ?? true),
        );
      } else if (this._gate.isBlocked) await this._gate.waitUntilUnblocked();
      if (run?.isStopped) {
        this._mark([playerId], undefined);
        return null;
      }
      error = run?.answerForAll ?? (await this._ask(playerId, refresh, run?.isOwn));
      run?.hear(error);
      if (error?.errorId !== tooManyRequests) break;
      run?.slowDown();
    }
    if (run && error) run.failure = error;
    this._mark([playerId], error ? "failed" : "done");
    return error === null;
  }

  private _ask(playerId: number, refresh: RefreshOne, isOwn = false): Promise<ApiError | null> {
    const asked = (!isOwn && this._asked.get(playerId)) || this._askGame(playerId, refresh);
    this._asked.set(playerId, asked);
    return asked;
  }

  private async _askGame(playerId: number, refresh: RefreshOne): Promise<ApiError | null> {
    const askedAt = clock.now();
    const error = await refresh(playerId).catch((failure) => {
      log(`A player can't be refreshed: ${errorText(failure)}`);
      return new ApiError({ errorId: 101, kuvoErrorDetails: errorText(failure) });
    });
    this._asked.delete(playerId);
    if (error?.errorId === tooManyRequests) this._gate.onRefused(askedAt);
    else this._gate.onSuccess();
    return error;
  }

  private _mark(playerIds: readonly number[], state: RefreshMark | undefined, ms = state && shownMs[state as "done"]) {
    const mark = state && { state };
    runInAction(() => {
      for (const playerId of playerIds) {
        if (mark) this._marks.set(playerId, mark);
        else this._marks.delete(playerId);
      }
    });
    if (state === undefined || state === "running") return;
    const forget = () => {
      for (const playerId of playerIds) if (this._marks.get(playerId) === mark) this._marks.delete(playerId);
    };
    setTimeout(() => runInAction(forget), ms);
  }
}
