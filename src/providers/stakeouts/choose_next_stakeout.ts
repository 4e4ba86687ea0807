import type { Stakeout } from "../../models/stakeouts/stakeout.ts";

/** Minimum time between two requests about the same player. */
export const minRefetchMs = 28_000;

/**
 * Returns the stakeout whose player is fetched next: the one that has waited longest, or the last in the list if
 * several have. `lastCheckTimes` holds when each player was last checked since the app's start, by player id.
 */
export function chooseNextStakeout(
  stakeouts: readonly Stakeout[],
  lastCheckTimes: ReadonlyMap<string, number>,
  now: number,
) {
  // Ignores a time in the future, which was saved before the clock was set back.
  const canFetchAgain = (lastTime: number) => now - lastTime > minRefetchMs || lastTime > now;
  const getLastCheckTime = ({ id }: Stakeout) => lastCheckTimes.get(id) ?? 0;
  return stakeouts
    .filter((stakeout) => canFetchAgain(getLastCheckTime(stakeout)) && canFetchAgain(stakeout.lastFetch ?? 0))
    .reduce<Stakeout | undefined>(
      (best, stakeout) => (best && getLastCheckTime(best) < getLastCheckTime(stakeout) ? best : stakeout),
      undefined,
    );
}
