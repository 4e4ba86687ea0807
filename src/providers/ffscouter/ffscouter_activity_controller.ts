/*
 * Turns a week of activity buckets into one typical day for a player or a faction. Both caches
 * share one recipe and differ only in the request they send and the value they read from a bucket.
 * Folding happens before the result reaches the cache, so that receives patterns instead of raw
 * buckets.
 */
import type { FFScouterActivityBucket, FFScouterActivityResponse } from "../../models/ffscouter/responses.ts";
import { clock } from "../../utils/clock.ts";
import { FFScouterActivityPattern } from "./activity_pattern.ts";
import { FFScouterComm, type FFScouterResult } from "./ffscouter_comm.ts";
import { FFScouterRequestCache } from "./ffscouter_request_cache.ts";

const weekSeconds = 604_800;
const maxCacheAgeSeconds = 21_600;

type FetchPlayerOrFactionActivity = (
  key: string,
  id: number,
  start: number,
  end: number,
) => Promise<FFScouterResult<FFScouterActivityResponse>>;

const createActivityPatternCache = (
  fetchActivity: FetchPlayerOrFactionActivity,
  getActivity: (bucket: FFScouterActivityBucket) => number,
) =>
  new FFScouterRequestCache(maxCacheAgeSeconds, async (key, id) => {
    // Read once per request, so the window is exactly seven days long and ends when the request is
    // made.
    const now = clock.getEpochSeconds();
    const result = await fetchActivity(key, id, now - weekSeconds, now);
    // A failure passes through unchanged, with its error code.
    return result.success ? { ...result, data: FFScouterActivityPattern.fold(result.data, getActivity) } : result;
  });

/** Fetches when players and factions are usually active, based on their last seven days. */
export class FFScouterActivityController {
  readonly playerActivityCache = createActivityPatternCache(
    FFScouterComm.getActivityPlayer,
    ({ activityScore }) => activityScore,
  );
  /**
   * A missing ratio counts as 0 and so lowers the slot's average.
   */
  readonly factionActivityCache = createActivityPatternCache(
    FFScouterComm.getActivityFaction,
    ({ activeRatio }) => activeRatio ?? 0,
  );
}
