import { find, the } from "../../config/registry.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { GameDataRequest } from "../../services/game_actions.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { type ProfileSummary, summarizeProfile } from "./training.ts";

/** A player's profile from the game, with its parts that help to judge the player's strength. */
export interface ProfileWithSummary {
  profile: OtherProfileKuvo;
  summary: ProfileSummary;
}

interface CachedRequest<T> {
  sentAt: number;
  responsePromise: Promise<T>;
}

/** A profile is cached this long, because the user often goes from a player's profile to the attack page and back. */
const profileCacheMs = 60_000;
/** The user's own personal stats, such as drugs taken, are cached longer, because they change little. */
const ownPersonalStatsCacheMs = 600_000;
/** Maximum wait for the user's own personal stats. Without them, only the comparison with the player is missing. */
const maxOwnPersonalStatsWaitMs = 3_000;

const isRequestFresh = (request: CachedRequest<unknown> | undefined, maxAgeMs: number) =>
  request && clock.getMsSince(request.sentAt) < maxAgeMs;

/** Fetches profiles of players whose pages the user opens, and caches them for a minute. */
export class ProfileCache {
  private readonly _cachedProfileRequests = new Map<number, CachedRequest<OtherProfileKuvo | ApiError>>();
  private _cachedOwnPersonalStatsRequest: CachedRequest<OwnPersonalStatsModel | null> | undefined;
  /** Id of the user for whom the cached data was fetched. */
  private _userId = 0;

  async getProfileWithSummary(playerId: number): Promise<ProfileWithSummary | ApiError> {
    const profileRequest = this.getProfile(playerId);
    const ownStatsRequest = withTimeout(this.getOwnPersonalStats(), maxOwnPersonalStatsWaitMs, new Error("late")).catch(
      () => null,
    );
    const profile = await profileRequest;
    if (profile instanceof ApiError) return profile;
    return { profile, summary: summarizeProfile(profile, await ownStatsRequest) };
  }

  /** Returns a player's profile, fetching it if none younger than `maxAgeMs` is cached. */
  async getProfile(playerId: number, maxAgeMs = profileCacheMs): Promise<OtherProfileKuvo | ApiError> {
    this._clearIfUserChanged();
    const profile = await this._getOrFetchProfile(playerId, maxAgeMs);
    return profile instanceof ApiError || profile.playerId === playerId ? profile : new ApiError({ errorId: 101 });
  }

  /** Returns the user's own personal stats, or null if the game doesn't send them. */
  getOwnPersonalStats(): Promise<OwnPersonalStatsModel | null> {
    this._clearIfUserChanged();
    if (
      this._cachedOwnPersonalStatsRequest &&
      isRequestFresh(this._cachedOwnPersonalStatsRequest, ownPersonalStatsCacheMs)
    )
      return this._cachedOwnPersonalStatsRequest.responsePromise;
    const request: CachedRequest<OwnPersonalStatsModel | null> = {
      sentAt: clock.now(),
      responsePromise: ApiCallsV1.getOwnPersonalStats().then((ownStats) => {
        if (!(ownStats instanceof ApiError)) return ownStats;
        if (this._cachedOwnPersonalStatsRequest === request) this._cachedOwnPersonalStatsRequest = undefined;
        return null;
      }),
    };
    this._cachedOwnPersonalStatsRequest = request;
    return request.responsePromise;
  }

  private _clearIfUserChanged() {
    const userId = the("UserController").playerId;
    if (userId === this._userId) return;
    this._cachedProfileRequests.clear();
    this._cachedOwnPersonalStatsRequest = undefined;
    this._userId = userId;
  }

  private _getOrFetchProfile(playerId: number, maxAgeMs: number): Promise<OtherProfileKuvo | ApiError> {
    for (const [id, request] of this._cachedProfileRequests)
      if (!isRequestFresh(request, profileCacheMs)) this._cachedProfileRequests.delete(id);
    const cachedRequest = this._cachedProfileRequests.get(playerId);
    if (cachedRequest && isRequestFresh(cachedRequest, maxAgeMs)) return cachedRequest.responsePromise;
    const gameDataRequest = new GameDataRequest();
    const responsePromise = ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId), isQueuedAtFront: true });
    const newRequest = { sentAt: clock.now(), responsePromise };
    this._cachedProfileRequests.set(playerId, newRequest);
    unawaited(async () => {
      const profile = await newRequest.responsePromise;
      if (!(profile instanceof ApiError) && profile.playerId === playerId)
        find("WarController")?.memberUpdater.updateStateFromProfile(profile, gameDataRequest);
      else if (this._cachedProfileRequests.get(playerId) === newRequest) this._cachedProfileRequests.delete(playerId);
    }, "profile");
    return newRequest.responsePromise;
  }
}
