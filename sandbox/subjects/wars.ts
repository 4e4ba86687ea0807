import { keyed } from "../call.ts";
import { between } from "../chance.ts";
import type { Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { day, hour } from "../times.ts";
import type { World } from "../world.ts";
import { chainOf } from "./chain.ts";

/** The wars of each pair, one a week, newest first. One is known three days before it starts. */
export function warsOf(world: World) {
  const { born, factions } = world.state;
  const now = world.now();
  const list = [];
  for (let pair = 0; pair + 1 < factions.length; pair += 2) {
    const first = born + (pair === 0 ? 26 * hour : -5 * hour);
    for (let week = -2; first + week * 7 * day <= now + 3 * day; week++) {
      const start = first + week * 7 * day;
      const pace = [0, 1].map((side) => between(300, 420, "pace", pair, week, side) + (side === (week & 1) ? 0 : 150));
      const target = 3_000;
      const end = start + Math.ceil((target / Math.abs(pace[0]! - pace[1]!)) * hour);
      const lasted = Math.max(0, Math.min(now, end) - start);
      const sides = [factions[pair]!, factions[pair + 1]!].map((faction, side) => ({
        faction,
        score: Math.floor((lasted / hour) * pace[side]!),
        chain: start <= now && now < end ? chainOf(world, faction).current : 0,
      }));
      const over = now >= end;
      const winner = over ? sides[pace[0]! > pace[1]! ? 0 : 1]!.faction.id : 0;
      list.push({ id: 9_000 + pair * 100 + week, sides, start, end: over ? end : 0, target, winner });
    }
  }
  return list.sort((a, b) => b.start - a.start);
}

export const wars: Subject = {
  v1: {
    zendra: {
      rankedwars: ({ world }) => ({
        rankedwars: keyed(
          warsOf(world),
          ({ id }) => id,
          ({ sides, start, end, target, winner }) => ({
            factions: new Map(
              sides.map(({ faction, score, chain }) => [
                String(faction.id),
                { name: escapeHtml(faction.name), score, chain },
              ]),
            ),
            war: { start, end, target, winner },
          }),
        ),
      }),
    },
  },
};
