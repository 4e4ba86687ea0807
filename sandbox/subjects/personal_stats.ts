/*
 * Gives players lifetime counters and reports them in two shapes: a flat record for version 1 of
 * the API and nested groups for version 2. Both shapes are computed on request from the stored
 * `used` counters, the crime count and the current networth, so a counter that changes shows up in
 * both. The initial values are drawn from the player's id and level.
 */
import { getRequestedPlayer } from "../api_call.ts";
import { seededInteger } from "../seeded_random.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { getNetworthPartsAndTotal } from "./money.ts";
import { countAwards } from "./players.ts";

declare module "../state.ts" {
  interface Player {
    /** How many items of each kind the player has ever used. */
    used: { xanax: number; ecstasy: number; lsd: number; enhancers: number; cans: number; refills: number };
  }
}

/** Returns the player's lifetime statistics with the names of API version 1. */
const getPersonalStats = (world: World, player: Player): Record<string, number> => ({
  xantaken: player.used.xanax,
  statenhancersused: player.used.enhancers,
  refills: player.used.refills,
  exttaken: player.used.ecstasy,
  lsdtaken: player.used.lsd,
  networth: getNetworthPartsAndTotal(world, player).total,
  energydrinkused: player.used.cans,
  criminaloffenses: player.crimeCount,
});

/**
 * Unlike version 1, this adds a sum over the three drugs and the award count: 40 xanax, 5 ecstasy
 * and 2 LSD give a total of 47.
 */
function getPersonalStatsV2(world: World, player: Player): ApiResponse {
  const { used } = player;
  return {
    drugs: { xanax: used.xanax, ecstasy: used.ecstasy, lsd: used.lsd, total: used.xanax + used.ecstasy + used.lsd },
    items: { used: { stat_enhancers: used.enhancers, energy_drinks: used.cans } },
    other: { refills: { energy: used.refills }, awards: countAwards(world, player) },
    networth: { total: getNetworthPartsAndTotal(world, player).total },
    crimes: { offenses: { total: player.crimeCount } },
  };
}

export const personalStatsSubject: Subject = {
  initialPlayerValueGetters: {
    used: createInitialValueGetterByOwnerName(
      () => ({ PietNovice: { xanax: 0, ecstasy: 0, lsd: 0, enhancers: 0, cans: 0, refills: 0 } }),
      ({ id, level }) => ({
        xanax: level * seededInteger(2, 30, "x", id),
        ecstasy: seededInteger(0, 90, "e", id),
        lsd: seededInteger(0, 40, "l", id),
        enhancers: seededInteger(0, level, "s", id),
        cans: level * seededInteger(0, 12, "c", id),
        refills: level * seededInteger(0, 10, "r", id),
      }),
    ),
  },
  v1Selections: {
    user: {
      personalstats(call) {
        // Without `stat` the list is undefined and the filter keeps every counter. Unknown names
        // are ignored, so `stat=refills,nothing` returns just `refills`, and an empty `stat=`
        // matches no counter and returns an empty object.
        const requestedStats = call.query.get("stat")?.split(",");
        const counterEntries = Object.entries(getPersonalStats(call.world, getRequestedPlayer(call)));
        return {
          personalstats: Object.fromEntries(
            counterEntries.filter(([name]) => !requestedStats || requestedStats.includes(name)),
          ),
        };
      },
    },
  },
  v2UserSelections: {
    personalstats: {
      isPublic: true,
      newFormat: (call) => ({ personalstats: getPersonalStatsV2(call.world, getRequestedPlayer(call)) }),
    },
  },
};
