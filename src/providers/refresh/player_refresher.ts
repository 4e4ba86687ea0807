/**
 * Refreshes players from the game, one at a time or a whole list, without exceeding the game's request limit.
 *
 * `refreshAll` spaces out its requests and leaves part of the limit to the page that the user is looking at. After a
 * "too many requests" error it pauses, and then continues slowly. `refreshOne` skips the queue, because the user waits
 * for its result. `getStatus` returns what a player's card should show: running, done or failed.
 */
import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { ApiError, tooManyRequestsErrorId } from "../api/api_error.ts";
import { RequestGate } from "./request_gate.ts";

/** Fetches one player from the game and saves the result in that player's record. Resolves to null if successful. */
export type RefreshPlayerFunction = (playerId: number) => Promise<ApiError | null>;

export type PlayerRefreshStatus = "running" | "done" | "failed";

/** Options for the speed and the retries of a refresh of many players. */
export interface RefreshSpeedAndRetryOptions {
  /** Maximum number of simultaneous requests, 1 by default. */
  maxParallel?: number;
  /** Minimum time between the starts of two requests, in milliseconds. */
  intervalMs?: number;
  /** Whether failed players are tried again at the end. After the first failure, requests are sent one at a time. */
  shouldRetryFailed?: boolean;
  /**
   * Whether to send a request even if another one for the same player is running. Needed if the callback does more than
   * refresh the player.
   */
  allowsDuplicateRequests?: boolean;
}

/** Maximum number of requests for one player while the game refuses them as too many. */
const maxTriesAtRequestLimit = 5;
/** Minimum time between requests of a run that was slowed down after an error. */
export const slowIntervalMs = 1_200;
/** How long a player's card shows the result of a refresh. */
const displayMsByStatus = { done: 5_000, failed: 15_000 };
/** How long a player's card shows that the player was updated by a request for a whole group. */
const batchRequestStatusDisplayMs = 2_000;

/** Progress of a refresh of many players, which the user can stop. */
export class RefreshRun {
  readonly totalCount: number;
  updatedCount = 0;
  failedCount = 0;
  isStopped = false;
  /** Whether requests are sent one at a time and with pauses, because one has failed. */
  isSlowedDownAfterFailure = false;
  /** An API error that every other request would get too, e.g. for an invalid key. No more requests are sent then. */
  fatalError: ApiError | null = null;
  /** The most recent error of a single player. */
  lastError: ApiError | null = null;
  /** Resolves when the run has ended or was stopped. Never rejects. */
  whenFinished: Promise<void> = Promise.resolve();
  readonly #requestGate: RequestGate;
  readonly #speedAndRetryOptions: RefreshSpeedAndRetryOptions;
  readonly #stopPromiseWithResolvers = Promise.withResolvers<void>();

  constructor(totalCount: number, options: RefreshSpeedAndRetryOptions, gate: RequestGate) {
    this.totalCount = totalCount;
    this.#speedAndRetryOptions = options;
    this.#requestGate = gate;
    makeAutoObservable(
      this,
      {
        totalCount: false,
        whenFinished: false,
        fatalError: observableRef,
        lastError: false,
      },
      { autoBind: true },
    );
  }

  get processedCount() {
    return this.updatedCount + this.failedCount;
  }
  /** Whether the run pauses because the game has refused a request as too many. */
  get isPausedByRequestLimit() {
    return this.#requestGate.isBlocked && !this.isStopped;
  }
  /** Whether the run pauses, either for the game's request limit or to leave requests to the page in front. */
  get isHoldingBackRequests() {
    return (this.#requestGate.isBlocked || this.#requestGate.isYieldingToVisiblePage) && !this.isStopped;
  }
  get allowsDuplicateRequests() {
    return this.#speedAndRetryOptions.allowsDuplicateRequests === true;
  }
  get maxParallel() {
    return this.isSlowedDownAfterFailure ? 1 : (this.#speedAndRetryOptions.maxParallel ?? 1);
  }
  /** Whether the run sends no more requests. */
  get isAborted() {
    return this.isStopped || this.fatalError !== null;
  }
  get intervalMs() {
    const { intervalMs = 0 } = this.#speedAndRetryOptions;
    if (this.isAborted) return 0;
    return this.isSlowedDownAfterFailure ? Math.max(slowIntervalMs, intervalMs) : intervalMs;
  }
  get whenStopped(): Promise<void> {
    return this.#stopPromiseWithResolvers.promise;
  }

  /** Stops the run. Responses to requests that were already sent are still saved. */
  stop() {
    this.isStopped = true;
    this.#stopPromiseWithResolvers.resolve();
  }
  slowDown() {
    this.isSlowedDownAfterFailure = true;
  }
  recordErrorIfFatal(error: ApiError | null) {
    if (error?.affectsAllRequests) this.fatalError = error;
  }
  countResult(isSuccessful: boolean) {
    if (isSuccessful) this.updatedCount++;
    else this.failedCount++;
  }
}

/**
 * Refreshes the players of one list, and keeps the status of each refresh for the players' cards. Simultaneous
 * refreshes of the same player share one request.
 */
export class PlayerRefresher {
  /** Refresh status by player id. */
  private readonly _statuses = observable.map<number, { state: PlayerRefreshStatus }>([], { deep: false });
  private readonly _runningRequests = new Map<number, Promise<ApiError | null>>();
  readonly #requestGate = new RequestGate();

  getStatus(playerId: number): PlayerRefreshStatus | undefined {
    return this._statuses.get(playerId)?.state;
  }

  /**
   * Refreshes one player without waiting for a turn behind a running refresh of many, because the user waits for the
   * result.
   */
  async refreshOne(playerId: number, refresh: RefreshPlayerFunction): Promise<boolean> {
    return (await this._refreshPlayer(playerId, refresh)) === true;
  }

  /** Starts to refresh players in the given order. Returns the run, which shows the progress and can be stopped. */
  refreshAll(
    playerIds: readonly number[],
    refresh: RefreshPlayerFunction,
    options: RefreshSpeedAndRetryOptions = {},
  ): RefreshRun {
    const run = new RefreshRun(playerIds.length, options, this.#requestGate);
    run.whenFinished = Promise.race([
      run.whenStopped,
      this._refreshPlayers(run, playerIds, refresh, options.shouldRetryFailed === true),
    ]);
    return run;
  }

  /** Marks players as updated for a moment, after a single request has fetched them together. */
  showPlayersAsUpdatedBriefly(playerIds: readonly number[]) {
    const idlePlayerIds = playerIds.filter((playerId) => this.getStatus(playerId) !== "running");
    this._setRefreshStatusOfPlayers(idlePlayerIds, "done", batchRequestStatusDisplayMs);
  }

  private async _refreshPlayers(
    run: RefreshRun,
    playerIds: readonly number[],
    refresh: RefreshPlayerFunction,
    shouldRetryFailed: boolean,
  ) {
    const waitingPlayerIds = [...playerIds];
    const failedPlayerIds: number[] = [];
    const runWorker = async (workerIndex: number) => {
      while (!run.isStopped && workerIndex < run.maxParallel && waitingPlayerIds.length > 0) {
        const playerId = waitingPlayerIds.shift()!;
        const isSuccessful = await this._refreshPlayer(playerId, refresh, run);
        if (isSuccessful === null) return;
        if (isSuccessful || !shouldRetryFailed) run.countResult(isSuccessful);
        else {
          failedPlayerIds.push(playerId);
          run.slowDown();
        }
      }
    };
    await Promise.all(Array.from({ length: run.maxParallel }, (_, workerIndex) => runWorker(workerIndex)));
    if (failedPlayerIds.length > 0 && !run.isStopped) await this._refreshPlayers(run, failedPlayerIds, refresh, false);
  }

  /** Resolves to whether the refresh succeeded, or to null if the run was stopped first. */
  private async _refreshPlayer(
    playerId: number,
    refreshPlayer: RefreshPlayerFunction,
    run?: RefreshRun,
  ): Promise<boolean | null> {
    this._setRefreshStatusOfPlayers([playerId], "running");
    let error: ApiError | null = null;
    for (let tries = 0; tries < maxTriesAtRequestLimit; tries++) {
      if (run) {
        await this.#requestGate.waitForTurn(
          () => run.intervalMs,
          () => run.isAborted || (find("ApiCallerController")?.canSendBulkCall ?? true),
        );
      } else if (this.#requestGate.isBlocked) await this.#requestGate.waitUntilUnblocked();
      if (run?.isStopped) {
        this._setRefreshStatusOfPlayers([playerId], undefined);
        return null;
      }
      error = run?.fatalError ?? (await this._getOrSendRequest(playerId, refreshPlayer, run?.allowsDuplicateRequests));
      run?.recordErrorIfFatal(error);
      if (error?.errorId !== tooManyRequestsErrorId) break;
      run?.slowDown();
    }
    if (run && error) run.lastError = error;
    this._setRefreshStatusOfPlayers([playerId], error ? "failed" : "done");
    return error === null;
  }

  private _getOrSendRequest(
    playerId: number,
    refresh: RefreshPlayerFunction,
    shouldAlwaysSend = false,
  ): Promise<ApiError | null> {
    const request = (!shouldAlwaysSend && this._runningRequests.get(playerId)) || this._sendRequest(playerId, refresh);
    this._runningRequests.set(playerId, request);
    return request;
  }

  private async _sendRequest(playerId: number, refresh: RefreshPlayerFunction): Promise<ApiError | null> {
    const sentAt = clock.now();
    const error = await refresh(playerId).catch((failure) => {
      log(`A player can't be refreshed: ${errorText(failure)}`);
      return new ApiError({ errorId: 101, kuvoErrorDetails: errorText(failure) });
    });
    this._runningRequests.delete(playerId);
    if (error?.errorId === tooManyRequestsErrorId) this.#requestGate.onRefusedByGame(sentAt);
    else this.#requestGate.resetRefusalCount();
    return error;
  }

  private _setRefreshStatusOfPlayers(
    playerIds: readonly number[],
    state: PlayerRefreshStatus | undefined,
    ms = state && displayMsByStatus[state as "done"],
  ) {
    const newStatus = state && { state };
    runInAction(() => {
      for (const playerId of playerIds) {
        if (newStatus) this._statuses.set(playerId, newStatus);
        else this._statuses.delete(playerId);
      }
    });
    if (state === undefined || state === "running") return;
    const clearStatus = () => {
      for (const playerId of playerIds) if (this._statuses.get(playerId) === newStatus) this._statuses.delete(playerId);
    };
    setTimeout(() => runInAction(clearStatus), ms);
  }
}
