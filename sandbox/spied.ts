import { between, chance } from "./chance.ts";
import type { Player } from "./state.ts";
import { day } from "./times.ts";
import type { World } from "./world.ts";

const stats = ["strength", "speed", "defense", "dexterity"] as const;

export interface Sighting {
  player: Player;
  /** Null: nobody has seen it. */
  values: Record<(typeof stats)[number], { value: number; at: number } | null>;
}

/** What a site's spies have seen of the players outside the asking one's faction: not of all, not all, and not today. */
export function sightings(world: World, asking: Player, site: string): Sighting[] {
  return world.state.players
    .filter((player) => player.faction !== asking.faction && chance(site, player.id) < 0.7)
    .map((player) => {
      const seen = (stat: (typeof stats)[number]) => {
        if (chance(site, stat, player.id) < 0.08) return null;
        const daysAgo = between(0, 500, site, player.id) + between(0, 9, stat, player.id);
        const grown = 1 - Math.min(0.6, daysAgo / 900);
        return { value: Math.max(1, Math.round(player[stat] * grown)), at: world.now() - daysAgo * day };
      };
      const values = { strength: seen("strength"), speed: seen("speed"), defense: seen("defense") };
      return { player, values: { ...values, dexterity: seen("dexterity") } };
    });
}

/** Known only when all four are. */
export function totalSeen({ values }: Sighting): { value: number; at: number } | null {
  const seen = Object.values(values).filter((one) => one !== null);
  if (seen.length < stats.length) return null;
  return { value: seen.reduce((sum, { value }) => sum + value, 0), at: Math.min(...seen.map(({ at }) => at)) };
}
