import { the } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { withTimeout } from "../../../utils/with_timeout.ts";

/** Maximum time for fetching a profile. After that the target counts as attackable, as the chain's timer is running. */
const maxProfileWaitMs = 5000;

export interface NextTargetSearchResult {
  /** Index in the series; null if none of the remaining targets can be attacked now. */
  targetIndex: number | null;
  /** Names of the skipped targets before this one. */
  skippedNames: string[];
  /** The target's profile; null if it couldn't be fetched or wasn't needed. */
  profile: OtherProfileKuvo | null;
}

/**
 * Returns a player's profile from the cache if it isn't older than `maxAgeMs`, or fetches it. The cache then also has
 * it for their attack page. Resolves to null if that fails or takes too long.
 */
export async function fetchProfileWithinTimeLimit(id: string, maxAgeMs?: number): Promise<OtherProfileKuvo | null> {
  const profileRequest = the("ProfileCache").getProfile(Number(id), maxAgeMs);
  const profileResponse = await withTimeout(profileRequest, maxProfileWaitMs, new Error("late")).catch(() => null);
  return profileResponse instanceof ApiError ? null : profileResponse;
}

export const getTargetName = ({ attackNameList, attackIdList }: ChainingPayload, index: number): string =>
  attackNameList[index] || `Player ${attackIdList[index]}`;

/**
 * Finds the first target from index `startIndex` on that can be attacked. After `maxSkipped` skipped targets, the next
 * one is returned unchecked.
 */
export async function findNextTarget(
  series: ChainingPayload,
  startIndex: number,
  maxSkipped: number,
  isCancelled: () => boolean,
): Promise<NextTargetSearchResult> {
  const skippedNames: string[] = [];
  let userProfile: Promise<OtherProfileKuvo | null> | undefined;
  for (const [index, id] of series.attackIdList.entries()) {
    if (index < startIndex) continue;
    if (isCancelled()) break;
    if (skippedNames.length === maxSkipped) return { targetIndex: index, skippedNames, profile: null };
    const profile = await fetchProfileWithinTimeLimit(id, 0);
    let isTargetUnavailable = profile?.statusColor === "red";
    if (profile?.statusColor === "blue") {
      // Compares the user's own country, as players in the same foreign country can attack each other.
      userProfile ??= fetchProfileWithinTimeLimit(String(the("UserController").playerId), 0);
      const loadedUserProfile = await userProfile;
      isTargetUnavailable =
        loadedUserProfile !== null && loadedUserProfile.statusDescription !== profile.statusDescription;
    }
    if (!isTargetUnavailable) return { targetIndex: index, skippedNames, profile };
    skippedNames.push(getTargetName(series, index));
  }
  return { targetIndex: null, skippedNames, profile: null };
}
