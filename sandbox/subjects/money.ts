import { type Call, own } from "../call.ts";
import { between, chance } from "../chance.ts";
import { number } from "../control_fields.ts";
import type { Player } from "../state.ts";
import { type Icon, named, type Reply, type Subject } from "../subject.ts";
import { dollars, iconSpan } from "../texts.ts";
import { day, hour } from "../times.ts";
import type { World } from "../world.ts";
import { homes } from "./housing.ts";
import { priceOf } from "./stocks.ts";

declare module "../state.ts" {
  interface Player {
    money: {
      wallet: number;
      vault: number;
      cayman: number;
      points: number;
      faction: number;
      bank: number;
      bankUntil: number;
    };
  }
}

export function networthOf(world: World, player: Player) {
  const worth = (list: { item: number; count: number }[]) =>
    list.reduce((sum, { item, count }) => sum + count * (world.item(item)?.marketValue ?? 0), 0);
  const parts = {
    wallet: player.money.wallet,
    bank: player.money.bank,
    points: player.money.points * 30_000,
    cayman: player.money.cayman,
    vault: player.money.vault,
    items: worth(Object.entries(player.items).map(([item, count]) => ({ item: Number(item), count }))),
    bazaar: worth(player.bazaar.map(({ item, quantity }) => ({ item, count: quantity }))),
    itemmarket: worth(player.listings.map(({ item, amount }) => ({ item, count: amount }))),
    properties: homes[player.home]![2],
    stockmarket: Math.round(player.shares.reduce((sum, held) => sum + held.shares * priceOf(world, held.stock), 0)),
    unpaidfees: player.donator ? 0 : -1_500,
  };
  return { ...parts, total: Object.values(parts).reduce((sum, part) => sum + part, 0) };
}

function moneyV1(call: Call): Reply {
  const player = own(call);
  const { money: purse } = player;
  return {
    points: purse.points,
    cayman_bank: purse.cayman,
    vault_amount: purse.vault,
    company_funds: 0,
    daily_networth: networthOf(call.world, player).total,
    money_onhand: purse.wallet,
    city_bank: { amount: purse.bank, time_left: purse.bank ? Math.max(0, purse.bankUntil - call.world.now()) : 0 },
  };
}

export const money: Subject = {
  player: {
    money: named(
      (now) => ({
        MaraQuill: {
          wallet: 184_250,
          vault: 42_000_000,
          cayman: 0,
          points: 312,
          faction: 5_000_000,
          bank: 50_000_000,
          bankUntil: now + 9 * day,
        },
        PietNovice: { wallet: 750, vault: 0, cayman: 0, points: 0, faction: 0, bank: 0, bankUntil: 0 },
        InesCalloway: {
          wallet: 12_000_000,
          vault: 900_000_000,
          cayman: 2_000_000_000,
          points: 25_000,
          faction: 0,
          bank: 2_000_000_000,
          bankUntil: now - hour,
        },
      }),
      ({ id, level }) => ({
        wallet: between(0, 2_000_000, "wallet", id),
        vault: Math.round(level ** 3 * 300 * chance("vault", id)),
        cayman: 0,
        points: between(0, 400, "points", id),
        faction: 0,
        bank: 0,
        bankUntil: 0,
      }),
    ),
  },
  v1: {
    user: {
      money: moneyV1,
      networth: (call) => ({ networth: { ...networthOf(call.world, own(call)), parsetime: 0.021 } }),
    },
  },
  v2User: {
    money: {
      now: ({ world, me }) => ({
        money: {
          points: me.money.points,
          wallet: me.money.wallet,
          company: 0,
          vault: me.money.vault,
          cayman_bank: me.money.cayman,
          city_bank: me.money.bank ? { amount: me.money.bank, until: me.money.bankUntil } : null,
          faction: me.faction ? { money: me.money.faction, points: 0 } : null,
          daily_networth: networthOf(world, me).total,
        },
      }),
      before: moneyV1,
    },
  },
  icons(world, { money: purse }, own) {
    if (!own) return [];
    const icons: Icon[] = [];
    const left = purse.bankUntil - world.now();
    if (purse.bank && left > 0) {
      const description = `${dollars(purse.bank)} in the bank - ${iconSpan(left)}`;
      icons.push({ id: 29, title: "Investment", description, until: purse.bankUntil });
    } else if (purse.bank) {
      icons.push({ id: 30, title: "Investment Complete", description: `${dollars(purse.bank)} waits in the bank` });
    }
    if (purse.cayman) icons.push({ id: 31, title: "Cayman Islands Bank", description: dollars(purse.cayman) });
    if (purse.vault) icons.push({ id: 32, title: "Property Vault", description: dollars(purse.vault) });
    return icons;
  },
  changes: {
    wallet(_, player, value) {
      player.money.wallet = Math.round(number(value, "wallet"));
    },
  },
};
