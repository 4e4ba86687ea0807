import { the } from "../../config/registry.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { clock } from "../../utils/clock.ts";
import { inTime } from "../../utils/in_time.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { type PublicFigures, publicFiguresOf } from "./training.ts";

/** What the game tells of somebody. */
export interface ProfileReading {
  profile: OtherProfileKuvo;
  figures: PublicFigures;
}

interface Asked<T> {
  atMs: number;
  answer: Promise<T>;
}

/** From a profile the player goes on to the attack, and back. */
const keptMs = 60_000;
/** What the player has used so far changes little. */
const ownKeptMs = 600_000;
/** Without it a reading only lacks the comparison. */
const ownPatienceMs = 3_000;

const isKept = (asked: Asked<unknown> | undefined, ms: number) => asked && clock.since(asked.atMs) < ms;

/** Reads players whom the player looks at; what was just read isn't asked again. */
export class ProfileReadings {
  private readonly _profiles = new Map<number, Asked<OtherProfileKuvo | ApiError>>();
  private _own: Asked<OwnPersonalStatsModel | null> | undefined;
  /** Who compares themselves. */
  private _reader = 0;

  async get(playerId: number): Promise<ProfileReading | ApiError> {
    const reader = the("UserController").playerId;
    if (reader !== this._reader) {
      this._profiles.clear();
      this._own = undefined;
      this._reader = reader;
    }
    const asked = this._profile(playerId);
    const own = inTime(this._ownCounts(), ownPatienceMs, new Error("late")).catch(() => null);
    const profile = await asked;
    if (profile instanceof ApiError) return profile;
    if (profile.playerId !== playerId) return new ApiError({ errorId: 101 });
    return { profile, figures: publicFiguresOf(profile, await own) };
  }

  private _profile(playerId: number): Promise<OtherProfileKuvo | ApiError> {
    for (const [id, asked] of this._profiles) if (!isKept(asked, keptMs)) this._profiles.delete(id);
    const known = this._profiles.get(playerId);
    if (known) return known.answer;
    const answer = ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId), isUrgent: true });
    const asked = { atMs: clock.now(), answer };
    this._profiles.set(playerId, asked);
    unawaited(async () => {
      const profile = await asked.answer;
      const hasFailed = profile instanceof ApiError || profile.playerId !== playerId;
      if (hasFailed && this._profiles.get(playerId) === asked) this._profiles.delete(playerId);
    }, "profile");
    return asked.answer;
  }

  private _ownCounts(): Promise<OwnPersonalStatsModel | null> {
    if (this._own && isKept(this._own, ownKeptMs)) return this._own.answer;
    const asked: Asked<OwnPersonalStatsModel | null> = {
      atMs: clock.now(),
      answer: ApiCallsV1.getOwnPersonalStats().then((counts) => {
        if (!(counts instanceof ApiError)) return counts;
        if (this._own === asked) this._own = undefined;
        return null;
      }),
    };
    this._own = asked;
    return asked.answer;
  }
}
