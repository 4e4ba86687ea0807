import { asked } from "../call.ts";
import { between } from "../chance.ts";
import type { Player } from "../state.ts";
import { named, type Reply, type Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { networthOf } from "./money.ts";
import { awardsOf } from "./players.ts";

declare module "../state.ts" {
  interface Player {
    used: { xanax: number; ecstasy: number; lsd: number; enhancers: number; cans: number; refills: number };
  }
}

/** Lifetime counters, under the names that the old form gives them. */
const counters = (world: World, player: Player): Record<string, number> => ({
  xantaken: player.used.xanax,
  statenhancersused: player.used.enhancers,
  refills: player.used.refills,
  exttaken: player.used.ecstasy,
  lsdtaken: player.used.lsd,
  networth: networthOf(world, player).total,
  energydrinkused: player.used.cans,
  criminaloffenses: player.crimes,
});

function countersV2(world: World, player: Player): Reply {
  const { used } = player;
  return {
    drugs: { xanax: used.xanax, ecstasy: used.ecstasy, lsd: used.lsd, total: used.xanax + used.ecstasy + used.lsd },
    items: { used: { stat_enhancers: used.enhancers, energy_drinks: used.cans } },
    other: { refills: { energy: used.refills }, awards: awardsOf(world, player) },
    networth: { total: networthOf(world, player).total },
    crimes: { offenses: { total: player.crimes } },
  };
}

export const personalStats: Subject = {
  player: {
    used: named(
      () => ({ PietNovice: { xanax: 0, ecstasy: 0, lsd: 0, enhancers: 0, cans: 0, refills: 0 } }),
      ({ id, level }) => ({
        xanax: level * between(2, 30, "x", id),
        ecstasy: between(0, 90, "e", id),
        lsd: between(0, 40, "l", id),
        enhancers: between(0, level, "s", id),
        cans: level * between(0, 12, "c", id),
        refills: level * between(0, 10, "r", id),
      }),
    ),
  },
  v1: {
    user: {
      personalstats(call) {
        const wanted = call.query.get("stat")?.split(",");
        const all = Object.entries(counters(call.world, asked(call)));
        return { personalstats: Object.fromEntries(all.filter(([name]) => !wanted || wanted.includes(name))) };
      },
    },
  },
  v2User: {
    personalstats: { ofOthers: true, now: (call) => ({ personalstats: countersV2(call.world, asked(call)) }) },
  },
};
