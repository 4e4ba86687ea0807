import { toKeyedObject } from "../api_call.ts";
import { ControlError, requireNumber } from "../control_fields.ts";
import { seededInteger } from "../seeded_random.ts";
import type { Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { daySeconds, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getChain } from "./chain.ts";

declare module "../state.ts" {
  interface LocalGameState {
    /**
     * Start of one war for each pair of factions, in epoch seconds. The pair has another war every week before and
     * after.
     */
    warStartsByPair: number[];
  }
}

const winningScoreLead = 3_000;

/**
 * Returns all past wars of a pair of factions, the oldest first, and the next one if it starts within three days.
 * `pair` is 0 for the first two factions, and so on.
 */
function getWarsOfFactionPair(world: World, pair: number) {
  const { warStartsByPair, factions } = world.state;
  const now = world.nowSeconds();
  const warsOfPair = [];
  for (let week = -2; warStartsByPair[pair]! + week * 7 * daySeconds <= now + 3 * daySeconds; week++) {
    const startsAt = warStartsByPair[pair]! + week * 7 * daySeconds;
    const scorePerHour = [0, 1].map(
      (side) => seededInteger(300, 420, "pace", pair * 2, week, side) + (side === (week & 1) ? 0 : 150),
    );
    const endsAt =
      startsAt + Math.ceil((winningScoreLead / Math.abs(scorePerHour[0]! - scorePerHour[1]!)) * hourSeconds);
    warsOfPair.push({
      week,
      start: startsAt,
      end: endsAt,
      pace: scorePerHour,
      sides: factions.slice(pair * 2, pair * 2 + 2),
    });
  }
  return warsOfPair;
}

export function isAtWar(world: World, faction: number): boolean {
  const now = world.nowSeconds();
  const pair = Math.floor(world.state.factions.findIndex(({ id }) => id === faction) / 2);
  return pair >= 0 && getWarsOfFactionPair(world, pair).some(({ start, end }) => start <= now && now < end);
}

/** Returns all wars, the newest first. */
export function getAllWars(world: World) {
  const now = world.nowSeconds();
  const allWars = world.state.warStartsByPair.flatMap((_, pair) =>
    getWarsOfFactionPair(world, pair).map(({ week, start, end, pace, sides }) => {
      const elapsedSeconds = Math.max(0, Math.min(now, end) - start);
      const isWarOver = now >= end;
      return {
        id: 9_000 + pair * 200 + week,
        sides: sides.map((faction, side) => ({
          faction,
          score: Math.floor((elapsedSeconds / hourSeconds) * pace[side]!),
          chain: start <= now && !isWarOver ? getChain(world, faction).current : 0,
        })),
        start,
        end: isWarOver ? end : 0,
        target: winningScoreLead,
        winner: isWarOver ? sides[pace[0]! > pace[1]! ? 0 : 1]!.id : 0,
      };
    }),
  );
  return allWars.sort((a, b) => b.start - a.start);
}

export const warsSubject: Subject = {
  initialLocalGameValueGetters: {
    warStartsByPair: (_, { state: { born } }) => [born + 26 * hourSeconds, born - 5 * hourSeconds],
  },
  v1Selections: {
    zendra: {
      rankedwars: ({ world }) => ({
        rankedwars: toKeyedObject(
          getAllWars(world),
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
  playerPropertySetters: {
    /** Lets the next war of the player's faction start in this many seconds. */
    war(world, player, value) {
      const factionIndex = world.state.factions.findIndex(({ id }) => id === player.faction);
      if (factionIndex < 0) throw new ControlError(`${player.name} is in no faction`);
      world.state.warStartsByPair[Math.floor(factionIndex / 2)] = world.nowSeconds() + requireNumber(value, "war");
    },
  },
};
