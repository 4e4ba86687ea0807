import type { Stakeout } from "../../models/stakeouts/stakeout.ts";

/** Minimum time between two requests about the same player. */
export const minRefetchMs = 28_000;

/**
 * Returns the stakeout whose player is fetched next: the one that has waited longest, or the last in the list if
 * several have. `lastTurnsByPlayer` holds the time of each player's last turn in this run, by player id.
 */
export function chooseNextStakeout(
  stakeouts: readonly Stakeout[],
  lastTurnsByPlayer: ReadonlyMap<string, number>,
  now: number,
) {
  // Ignores a time in the future, which was saved before the clock was set back.
  const canFetchAgain = (lastTime: number) => now - lastTime > minRefetchMs || lastTime > now;
  const getLastTurn = ({ id }: Stakeout) => lastTurnsByPlayer.get(id) ?? 0;
  return stakeouts
    .filter((stakeout) => canFetchAgain(getLastTurn(stakeout)) && canFetchAgain(stakeout.lastFetch ?? 0))
    .reduce<Stakeout | undefined>(
      (best, stakeout) => (best && getLastTurn(best) < getLastTurn(stakeout) ? best : stakeout),
      undefined,
    );
}
