import type { Call } from "../call.ts";
import { castOf } from "../cast.ts";
import type { Player } from "../state.ts";
import { named, type Reply, type Subject } from "../subject.ts";
import { day } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Kind of the home that this one owns. */
    home: number;
    /** Another player's home that this one rents, and until when. */
    rents: { kind: number; from: number; until: number } | null;
  }
}

/** Kind of home, happiness, price, upkeep a day. */
export const homes: Record<number, readonly [string, number, number, number]> = {
  1: ["Garden Shed", 100, 0, 0],
  2: ["Houseboat", 250, 750_000, 1_000],
  3: ["Clock Tower", 900, 12_500_000, 15_000],
  4: ["Old Lighthouse", 2_500, 150_000_000, 60_000],
  5: ["Private Island", 4_225, 500_000_000, 100_000],
};

/** Kind of the home that the player lives in. */
export const homeOf = (world: World, { rents, home }: Player) =>
  rents && rents.until > world.now() ? rents.kind : home;

/** A player's homes, with who lives there for rent. */
function properties({ world, me }: Call) {
  const who = (player: Player | undefined) => player && { id: player.id, name: player.name };
  const home = (kind: number, owner: Player, more: Reply) => {
    const [name, happy, cost, upkeep] = homes[kind]!;
    return {
      id: 300_000 + owner.id + kind,
      owner: who(owner),
      property: { id: kind, name },
      happy,
      upkeep: { property: upkeep, staff: kind > 3 ? 12_500 : 0 },
      market_price: cost,
      modifications: kind > 2 ? ["Hot water", "Secret door"] : [],
      staff: kind > 3 ? [{ type: "Gardener", amount: 2 }] : [],
      ...more,
    };
  };
  const isHome = homeOf(world, me) === me.home;
  const list: Reply[] = [home(me.home, me, { used_by: isHome ? [who(me)] : [], status: isHome ? "in_use" : "none" })];
  for (const tenant of world.state.players) {
    const { rents } = tenant;
    if (!rents || rents.until <= world.now() || (tenant !== me && rents.from !== me.id)) continue;
    const left = Math.ceil((rents.until - world.now()) / day);
    const terms = { cost: 700_000, cost_per_day: 50_000, rental_period: 14, rental_period_remaining: left };
    const owner = world.player(rents.from)!;
    list.push(home(rents.kind, owner, { used_by: [who(tenant)], status: "rented", ...terms, rented_by: who(tenant) }));
  }
  return list;
}

export const housing: Subject = {
  player: {
    home: named(
      () => ({ MaraQuill: 3, TobiasFenn: 4, OdetteMarsh: 2, PietNovice: 1, InesCalloway: 5 }),
      ({ level }) => Math.min(5, 1 + Math.floor(level / 20)),
    ),
    rents: (player, world) => {
      const { mara, ines } = castOf(world);
      return player === mara ? { kind: 4, from: ines.id, until: world.now() + 6 * day } : null;
    },
  },
  v2User: { properties: { now: (call) => ({ properties: properties(call) }) } },
};
