import type { Stakeout } from "../../models/stakeouts/stakeout.ts";

/** Minimum time between two requests about the same player. */
export const minRefetchMs = 28_000;

/**
 * Returns the stakeout whose player is fetched next: the one that has waited longest, or the last in the list if
 * several have. `lastTurns` holds the time of each player's last turn in this run, by player id.
 */
export function chooseNextStakeout(
  stakeouts: readonly Stakeout[],
  lastTurns: ReadonlyMap<string, number>,
  now: number,
) {
  // A time in the future was saved before the clock was set back, and doesn't delay the player.
  const hasRested = (lastTime: number) => now - lastTime > minRefetchMs || lastTime > now;
  const getLastTurn = ({ id }: Stakeout) => lastTurns.get(id) ?? 0;
  return stakeouts
    .filter((stakeout) => hasRested(getLastTurn(stakeout)) && hasRested(stakeout.lastFetch ?? 0))
    .reduce<Stakeout | undefined>(
      (best, stakeout) => (best && getLastTurn(best) < getLastTurn(stakeout) ? best : stakeout),
      undefined,
    );
}
