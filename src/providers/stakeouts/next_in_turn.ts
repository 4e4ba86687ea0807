import type { Stakeout } from "../../models/stakeouts/stakeout.ts";

/** So long the game isn't asked about the same player again. */
export const restMs = 28_000;

/**
 * Who is asked about next: whoever has waited longest, and of several the last in the list. `picked`: when it was whose
 * turn, by id, in this run.
 */
export function nextInTurn(stakeouts: readonly Stakeout[], picked: ReadonlyMap<string, number>, now: number) {
  // What lies ahead was noted before the clock was set back.
  const hasRested = (since: number) => now - since > restMs || since > now;
  const turnOf = ({ id }: Stakeout) => picked.get(id) ?? 0;
  return stakeouts
    .filter((one) => hasRested(turnOf(one)) && hasRested(one.lastFetch ?? 0))
    .reduce<Stakeout | undefined>((first, one) => (first && turnOf(first) < turnOf(one) ? first : one), undefined);
}
