import { getSeededRandomNumber, seededInteger } from "./seeded_random.ts";
import type { Player } from "./state.ts";
import { daySeconds } from "./times.ts";
import type { World } from "./world.ts";

const battleStatNames = ["strength", "speed", "defense", "dexterity"] as const;

export interface SpiedStats {
  player: Player;
  /** Each stat with the time when it was spied; null if unknown. */
  valuesWithSpyTimes: Record<(typeof battleStatNames)[number], { value: number; at: number } | null>;
}

/**
 * Returns the battle stats that a site's spies know about players of other factions. Some players and stats are
 * missing, and the values are outdated.
 */
export function listOtherFactionsSpiedStats(world: World, caller: Player, site: string): SpiedStats[] {
  return world.state.players
    .filter((player) => player.faction !== caller.faction && getSeededRandomNumber(site, player.id) < 0.7)
    .map((player) => {
      const getSpiedValue = (stat: (typeof battleStatNames)[number]) => {
        if (getSeededRandomNumber(site, stat, player.id) < 0.08) return null;
        const daysAgo = seededInteger(0, 500, site, player.id) + seededInteger(0, 9, stat, player.id);
        const growthFactor = 1 - Math.min(0.6, daysAgo / 900);
        return {
          value: Math.max(1, Math.round(player[stat] * growthFactor)),
          at: world.nowSeconds() - daysAgo * daySeconds,
        };
      };
      const spiedValues = {
        strength: getSpiedValue("strength"),
        speed: getSpiedValue("speed"),
        defense: getSpiedValue("defense"),
      };
      return { player, valuesWithSpyTimes: { ...spiedValues, dexterity: getSpiedValue("dexterity") } };
    });
}

/** Returns the sum of the four stats and the time when the oldest was found out, or null if one is unknown. */
export function getTotalWithSpyTime({ valuesWithSpyTimes }: SpiedStats): { value: number; at: number } | null {
  const knownValues = Object.values(valuesWithSpyTimes).filter((one) => one !== null);
  if (knownValues.length < battleStatNames.length) return null;
  return {
    value: knownValues.reduce((sum, { value }) => sum + value, 0),
    at: Math.min(...knownValues.map(({ at }) => at)),
  };
}
