import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { ExpectedRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { GameDataRequest, keepGameDataUpdated } from "../../services/game_actions.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import {
  PlayerRefresher,
  type RefreshPlayerFunction,
  type RefreshRun,
  type RefreshSpeedAndRetryOptions,
} from "../refresh/player_refresher.ts";
import { type ProfileSummary, summarizeProfile } from "../strength/training.ts";
import { getExpectedRespectAndLatestResult } from "../targets/fights.ts";
import { findPlayersToHitBack, type PlayerToHitBack } from "./open_retals.ts";

/** Details of a player that the list of attacks doesn't contain. */
interface RetalProfileDetails {
  /** When the details were fetched, in epoch milliseconds. */
  fetchedAt: number;
  profile: OtherProfileKuvo;
  profileSummary: ProfileSummary;
  /** Null if the user's own attacks couldn't be fetched. */
  expectedRespectAndLatestResult: ExpectedRespectAndLatestResult | null;
}

export interface Retal extends PlayerToHitBack {
  /** Null if the details haven't been fetched yet. */
  playerDetails: RetalProfileDetails | null;
}

const updateIntervalSeconds = 20;
/** If the list is this recent, opening its page doesn't fetch it again. */
const maxFreshListAgeSeconds = 5;
const parallelDetailsRefreshOptions: RefreshSpeedAndRetryOptions = { maxParallel: 4 };

/**
 * Players who have just attacked the user's faction and can be hit back. While a page shows the list, it is fetched
 * every 20 seconds.
 */
export class RetalsController {
  /** Players from the last fetch, latest attack first. Some may have expired since. */
  retals: readonly Retal[] = [];
  /** Whether the list has been fetched successfully at least once. */
  isLoaded = false;
  /** The error of the last fetch, or null if that succeeded. */
  lastError: ApiError | null = null;
  private _lastRequest = new GameDataRequest(0);
  private _runningUpdate: Promise<boolean> | null = null;
  #profileRefresher = new PlayerRefresher();
  #profileRefreshRun: RefreshRun | null = null;

  constructor() {
    makeAutoObservable<this, "_runningUpdate">(
      this,
      {
        retals: observableRef,
        lastError: observableRef,
        _runningUpdate: observableRef,
      },
      { autoBind: true },
    );
    // Clears the list when the API key or the faction changes, because the old data may be off limits to the new user.
    reaction(() => [the("UserController").apiKey, the("UserController").factionId].join(), this._clearRetals);
  }

  get isUpdating() {
    return this._runningUpdate !== null;
  }
  get isAccessDenied() {
    return this.lastError?.isAccessDenied === true;
  }
  /** Returns the seconds until the next automatic fetch. */
  getSecondsToNextUpdate(now: number): number {
    return Math.max(0, Math.ceil(updateIntervalSeconds - (now - this._lastRequest.sentAt) / 1000));
  }
  /** Returns the players who can still be hit back at this time. */
  getOpenRetalsAt(now: number): readonly Retal[] {
    return this.retals.filter(({ expiresAtSeconds }) => expiresAtSeconds > Math.floor(now / 1000));
  }

  /** Keeps the list up to date until the returned function is called. */
  startUpdating(): () => void {
    if (this._lastRequest.isDueAgain(maxFreshListAgeSeconds)) unawaited(this.updateRetals(), "retaliation");
    const stopTicker = keepGameDataUpdated(this._updateIfStale);
    return () => {
      stopTicker();
      this.#profileRefreshRun?.stop();
    };
  }
  private _updateIfStale() {
    if (!this.isAccessDenied && this._lastRequest.isDueAgain(updateIntervalSeconds))
      unawaited(this.updateRetals(), "retaliation");
  }

  /**
   * Fetches the players who can be hit back. Simultaneous calls share one request. Resolves to false if that fails, and
   * the old list stays.
   */
  updateRetals(): Promise<boolean> {
    this._runningUpdate ??= this._fetchAndSetRetals().finally(() =>
      runInAction(() => {
        this._runningUpdate = null;
      }),
    );
    return this._runningUpdate;
  }

  private async _fetchAndSetRetals(): Promise<boolean> {
    const { apiKey, factionId } = the("UserController");
    this._lastRequest = new GameDataRequest();
    const response = await ApiCallsV1.getFactionAttacks();
    // Discards the response and fetches again if the user has changed during the request.
    if (apiKey !== the("UserController").apiKey || factionId !== the("UserController").factionId)
      return this._fetchAndSetRetals();
    runInAction(() => {
      this.lastError = response instanceof ApiError ? response : null;
      if (response instanceof ApiError) return;
      this.isLoaded = true;
      const detailsByPlayer = new Map(this.retals.map((retal) => [retal.playerId, retal.playerDetails]));
      const playersToHitBack = findPlayersToHitBack(response, factionId, clock.getEpochSeconds());
      this.retals = playersToHitBack.map((retal) => ({
        ...retal,
        playerDetails: detailsByPlayer.get(retal.playerId) ?? null,
      }));
    });
    // Fetches the oldest details first. During a war there may be more players than the game's request limit allows.
    const retalsByAge = this.retals.toSorted(
      (one, other) => (one.playerDetails?.fetchedAt ?? 0) - (other.playerDetails?.fetchedAt ?? 0),
    );
    this._startFetchingPlayerDetails(retalsByAge.map(({ playerId }) => playerId));
    return this.lastError === null;
  }

  /** Fetches details of the players, which the list shows as they arrive. */
  private _startFetchingPlayerDetails(playerIds: number[]) {
    if (this.lastError || playerIds.length === 0) return;
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores for retaliation");
    const userDataRequest = Promise.all([ApiCallsV1.getAttacks(), the("ProfileCache").getOwnPersonalStats()]);
    const profileRefresher = this.#profileRefresher;
    const fetchDetails: RefreshPlayerFunction = async (playerId) => {
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      const [attacks, ownStats] = await userDataRequest;
      // Discards the response if the user has changed during the request, because the comparison is with the former
      // user.
      if (profileRefresher !== this.#profileRefresher) return null;
      this._setRetalDetails(playerId, {
        fetchedAt: clock.now(),
        profile,
        profileSummary: summarizeProfile(profile, ownStats),
        expectedRespectAndLatestResult:
          attacks instanceof ApiError ? null : getExpectedRespectAndLatestResult(attacks, profile),
      });
      return null;
    };
    this.#profileRefreshRun?.stop();
    this.#profileRefreshRun = profileRefresher.refreshAll(playerIds, fetchDetails, parallelDetailsRefreshOptions);
  }

  private _setRetalDetails(playerId: number, details: RetalProfileDetails) {
    this.retals = this.retals.map((retal) =>
      retal.playerId === playerId ? { ...retal, playerDetails: details } : retal,
    );
  }

  private _clearRetals() {
    this.retals = [];
    this.isLoaded = false;
    this.lastError = null;
    this._lastRequest = new GameDataRequest(0);
    this.#profileRefreshRun?.stop();
    this.#profileRefresher = new PlayerRefresher();
  }
}
