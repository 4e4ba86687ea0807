import { toKeyedObject } from "../api_call.ts";
import { ControlError, requireNumber } from "../control_fields.ts";
import { seededInteger } from "../seeded_random.ts";
import type { Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { daySeconds, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getChain } from "./chain.ts";

declare module "../state.ts" {
  interface State {
    /** Start of the third war for each pair of factions. A war starts every week. */
    thirdWars: number[];
  }
}

const winningScoreLead = 3_000;

/** Returns the wars between two factions, the oldest first. A war is announced three days before its start. */
function getWarsOfFactionPair(world: World, pair: number) {
  const { thirdWars, factions } = world.state;
  const now = world.nowSeconds();
  const warsOfPair = [];
  for (let week = -2; thirdWars[pair]! + week * 7 * daySeconds <= now + 3 * daySeconds; week++) {
    const startsAt = thirdWars[pair]! + week * 7 * daySeconds;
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
export function getWars(world: World) {
  const now = world.nowSeconds();
  const allWars = world.state.thirdWars.flatMap((_, pair) =>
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
  initialStateValues: { thirdWars: (_, { state: { born } }) => [born + 26 * hourSeconds, born - 5 * hourSeconds] },
  v1Selections: {
    zendra: {
      rankedwars: ({ world }) => ({
        rankedwars: toKeyedObject(
          getWars(world),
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
    /** Starts a war for the player's faction in this many seconds. */
    war(world, player, value) {
      const factionIndex = world.state.factions.findIndex(({ id }) => id === player.faction);
      if (factionIndex < 0) throw new ControlError(`${player.name} is in no faction`);
      world.state.thirdWars[Math.floor(factionIndex / 2)] = world.nowSeconds() + requireNumber(value, "war");
    },
  },
};
