import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { FightResults } from "../../models/chaining/fight_results.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { PacedRefresh, type RefreshOptions, type RefreshPlayer, type RefreshRun } from "../refresh/paced_refresh.ts";
import { getPublicFigures, type PublicFigures } from "../strength/training.ts";
import { summarizeFights } from "../targets/fights.ts";
import { findOpenRetals, type OpenRetal } from "./open_retals.ts";

/** Details of a player that the list of attacks doesn't contain. */
interface RetalDetails {
  /** When the details were fetched, in epoch milliseconds. */
  fetchedAt: number;
  profile: OtherProfileKuvo;
  figures: PublicFigures;
  /** Null if the user's own attacks couldn't be fetched. */
  fights: FightResults | null;
}

export interface Retal extends OpenRetal {
  /** Null if the details haven't been fetched yet. */
  details: RetalDetails | null;
}

const updateIntervalSeconds = 20;
/** If the list is this recent, opening its page doesn't fetch it again. */
const maxFreshSeconds = 5;
const detailsRefreshOptions: RefreshOptions = { maxParallel: 4 };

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
  error: ApiError | null = null;
  /** When the list was last fetched, in epoch milliseconds; 0 if never. */
  private _fetchedAt = 0;
  private _runningUpdate: Promise<boolean> | null = null;
  private _profileRefresh = new PacedRefresh();
  private _profileRefreshRun: RefreshRun | null = null;

  constructor() {
    makeAutoObservable<this, "_runningUpdate" | "_profileRefresh" | "_profileRefreshRun">(
      this,
      {
        retals: observableRef,
        error: observableRef,
        _runningUpdate: observableRef,
        _profileRefresh: false,
        _profileRefreshRun: false,
      },
      { autoBind: true },
    );
    // Clears the list when the API key or the faction changes, because the old data may be off limits to the new user.
    reaction(() => [the("UserController").apiKey, the("UserController").factionId].join(), this._clear);
  }

  get isUpdating() {
    return this._runningUpdate !== null;
  }
  get isAccessDenied() {
    return this.error?.isAccessDenied === true;
  }
  /** Returns the seconds until the next automatic fetch. */
  getSecondsToNextUpdate(now: number): number {
    return Math.max(0, Math.ceil(updateIntervalSeconds - (now - this._fetchedAt) / 1000));
  }
  /** Returns the players who can still be hit back at this time. */
  getOpenRetalsAt(now: number): readonly Retal[] {
    return this.retals.filter(({ expiresAt }) => expiresAt > Math.floor(now / 1000));
  }

  /** Keeps the list up to date until the returned function is called. */
  startUpdating(): () => void {
    if (!this._isYoungerThan(maxFreshSeconds)) unawaited(this.update(), "retaliation");
    const stopTicker = ticker.every(1, this._updateIfStale);
    return () => {
      stopTicker();
      this._profileRefreshRun?.stop();
    };
  }
  private _updateIfStale() {
    if (!this.isAccessDenied && !this._isYoungerThan(updateIntervalSeconds)) unawaited(this.update(), "retaliation");
  }
  private _isYoungerThan(seconds: number) {
    return Math.abs(clock.now() - this._fetchedAt) < seconds * 1000;
  }

  /**
   * Fetches the list. Simultaneous calls share one request. Resolves to false if that fails, and the old list stays.
   */
  update(): Promise<boolean> {
    this._runningUpdate ??= this._update().finally(() =>
      runInAction(() => {
        this._runningUpdate = null;
      }),
    );
    return this._runningUpdate;
  }

  private async _update(): Promise<boolean> {
    const { apiKey, factionId } = the("UserController");
    const response = await ApiCallsV1.getFactionAttacks();
    // The user has changed during the request, so its response is discarded.
    if (apiKey !== the("UserController").apiKey || factionId !== the("UserController").factionId) return this._update();
    runInAction(() => {
      this._fetchedAt = clock.now();
      this.error = response instanceof ApiError ? response : null;
      if (response instanceof ApiError) return;
      this.isLoaded = true;
      const details = new Map(this.retals.map((retal) => [retal.playerId, retal.details]));
      const openRetals = findOpenRetals(response, factionId, clock.seconds());
      this.retals = openRetals.map((retal) => ({ ...retal, details: details.get(retal.playerId) ?? null }));
    });
    // Fetches the oldest details first. During a war there may be more players than the game's request limit allows.
    const byAge = this.retals.toSorted((one, other) => (one.details?.fetchedAt ?? 0) - (other.details?.fetchedAt ?? 0));
    this._fetchDetails(byAge.map(({ playerId }) => playerId));
    return this.error === null;
  }

  /** Fetches details of the players, which the list shows as they arrive. */
  private _fetchDetails(playerIds: number[]) {
    if (this.error || playerIds.length === 0) return;
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores for retaliation");
    const userData = Promise.all([ApiCallsV1.getAttacks(), ApiCallsV1.getOwnPersonalStats()]);
    const profiles = this._profileRefresh;
    const ask: RefreshPlayer = async (playerId) => {
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      const [attacks, ownStats] = await userData;
      // The user has changed during the request, and the comparison is with the former user.
      if (profiles !== this._profileRefresh) return null;
      this._setDetails(playerId, {
        fetchedAt: clock.now(),
        profile,
        figures: getPublicFigures(profile, ownStats instanceof ApiError ? null : ownStats),
        fights: attacks instanceof ApiError ? null : summarizeFights(attacks, profile),
      });
      return null;
    };
    this._profileRefreshRun?.stop();
    this._profileRefreshRun = profiles.refreshAll(playerIds, ask, detailsRefreshOptions);
  }

  private _setDetails(playerId: number, details: RetalDetails) {
    this.retals = this.retals.map((retal) => (retal.playerId === playerId ? { ...retal, details } : retal));
  }

  private _clear() {
    this.retals = [];
    this.isLoaded = false;
    this.error = null;
    this._fetchedAt = 0;
    this._profileRefreshRun?.stop();
    this._profileRefresh = new PacedRefresh();
  }
}
