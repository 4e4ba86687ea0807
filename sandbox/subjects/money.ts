/*
 * Keeps each player's money and derives the net worth, the API's responses and the status icons
 * from it. The net worth is computed for each request from the money, the player's goods and
 * current share prices, and both API versions take their total from the same function. An
 * investment consists of an amount and an end time, and comparing that time with the clock tells
 * whether it is still running.
 */
import { type ApiCall, requireOwnPlayer } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type StatusIcon, type Subject } from "../subject.ts";
import { formatDollars, formatIconDuration } from "../texts.ts";
import { daySeconds, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { propertyKinds } from "./housing.ts";
import { getCurrentSharePrice } from "./stocks.ts";

declare module "../state.ts" {
  interface Player {
    money: {
      wallet: number;
      vault: number;
      cayman: number;
      /**
       * A number of points, not of dollars. The net worth counts each as 30,000.
       */
      points: number;
      /** The player's money in the faction's vault. */
      faction: number;
      /** The current investment in the city's bank, and when it ends in epoch seconds. */
      bank: number;
      /**
       * It may lie in the past: an investment that has ended but wasn't paid out still has its
       * amount in `bank`.
       */
      bankUntil: number;
    };
  }
}

/**
 * Returns the parts of a player's net worth and their sum. The money in the faction's vault isn't
 * one of the parts.
 */
export function getNetworthPartsAndTotal(world: World, player: Player) {
  // Adds up market values times counts. An item that the catalogue doesn't have counts as 0, so
  // that it can't turn the sum into NaN.
  const getValue = (list: { item: number; count: number }[]) =>
    list.reduce((sum, { item, count }) => sum + count * (world.getItem(item)?.marketValue ?? 0), 0);
  // Each value in this object goes into the total, so a new key has to be an amount in dollars.
  // For instance, 312 points add 312 * 30,000 = 9,360,000, and the fees of a player who isn't a
  // donator take off 1,500. The kind of the owned property must exist in `propertyKinds`, or this
  // throws.
  const networthParts = {
    wallet: player.money.wallet,
    bank: player.money.bank,
    points: player.money.points * 30_000,
    cayman: player.money.cayman,
    vault: player.money.vault,
    items: getValue(Object.entries(player.items).map(([item, count]) => ({ item: Number(item), count }))),
    bazaar: getValue(player.bazaar.map(({ item, quantity }) => ({ item, count: quantity }))),
    itemmarket: getValue(player.listings.map(({ item, amount }) => ({ item, count: amount }))),
    properties: propertyKinds[player.ownedPropertyKind]![2],
    stockmarket: Math.round(
      player.sharePurchases.reduce((sum, held) => sum + held.shares * getCurrentSharePrice(world, held.stock), 0),
    ),
    unpaidfees: player.donator ? 0 : -1_500,
  };
  // The sum is taken from the parts alone, before `total` joins them, so it doesn't count itself.
  return { ...networthParts, total: Object.values(networthParts).reduce((sum, part) => sum + part, 0) };
}

/**
 * Serves both the V1 selection and the old format of the V2 one. It gives the investment's
 * remaining seconds, which stay at 0 after the end, where the new format gives the end time.
 */
function getMoneyV1(call: ApiCall): ApiResponse {
  const player = requireOwnPlayer(call);
  const { money: purse } = player;
  return {
    points: purse.points,
    cayman_bank: purse.cayman,
    vault_amount: purse.vault,
    company_funds: 0,
    daily_networth: getNetworthPartsAndTotal(call.world, player).total,
    money_onhand: purse.wallet,
    city_bank: {
      amount: purse.bank,
      time_left: purse.bank ? Math.max(0, purse.bankUntil - call.world.nowSeconds()) : 0,
    },
  };
}

/**
 * Some players start with fixed amounts, the others with amounts seeded by their id. The seeded
 * vault grows with the cube of the level: level 20 and a random number of 0.5 give 8,000 * 300 *
 * 0.5 = 1,200,000. One of the fixed investments ended an hour before the start, so its owner has
 * the icon for a completed investment from the beginning.
 */
export const moneySubject: Subject = {
  initialPlayerValueGetters: {
    money: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: {
          wallet: 184_250,
          vault: 42_000_000,
          cayman: 0,
          points: 312,
          faction: 5_000_000,
          bank: 50_000_000,
          bankUntil: now + 9 * daySeconds,
        },
        PietNovice: { wallet: 750, vault: 0, cayman: 0, points: 0, faction: 0, bank: 0, bankUntil: 0 },
        InesCalloway: {
          wallet: 12_000_000,
          vault: 900_000_000,
          cayman: 2_000_000_000,
          points: 25_000,
          faction: 0,
          bank: 2_000_000_000,
          bankUntil: now - hourSeconds,
        },
      }),
      ({ id, level }) => ({
        wallet: seededInteger(0, 2_000_000, "wallet", id),
        vault: Math.round(level ** 3 * 300 * getSeededRandomNumber("vault", id)),
        cayman: 0,
        points: seededInteger(0, 400, "points", id),
        faction: 0,
        bank: 0,
        bankUntil: 0,
      }),
    ),
  },
  v1Selections: {
    user: {
      money: getMoneyV1,
      networth: (call) => ({
        networth: { ...getNetworthPartsAndTotal(call.world, requireOwnPlayer(call)), parsetime: 0.021 },
      }),
    },
  },
  v2UserSelections: {
    money: {
      // `city_bank` is null only if nothing is invested; a finished investment is still returned,
      // with an end time in the past. `faction` is null for players without one, even if an amount
      // is stored.
      newFormat: ({ world, caller }) => ({
        money: {
          points: caller.money.points,
          wallet: caller.money.wallet,
          company: 0,
          vault: caller.money.vault,
          cayman_bank: caller.money.cayman,
          city_bank: caller.money.bank ? { amount: caller.money.bank, until: caller.money.bankUntil } : null,
          faction: caller.faction ? { money: caller.money.faction, points: 0 } : null,
          daily_networth: getNetworthPartsAndTotal(world, caller).total,
        },
      }),
      oldFormat: getMoneyV1,
    },
  },
  // These icons reveal amounts of money, so other players get none of them.
  getPlayerStatusIcons(world, { money: purse }, isOwnPlayer) {
    if (!isOwnPlayer) return [];
    const icons: StatusIcon[] = [];
    const remainingSeconds = purse.bankUntil - world.nowSeconds();
    // At most one of the two bank icons appears: 29 while time remains, and 30 from the second at
    // which the remaining time reaches 0. The end time alone wouldn't do, as it is 0 for players
    // who never invested.
    if (purse.bank && remainingSeconds > 0) {
      const description = `${formatDollars(purse.bank)} in the bank - ${formatIconDuration(remainingSeconds)}`;
      icons.push({ id: 29, title: "Investment", description, until: purse.bankUntil });
    } else if (purse.bank) {
      icons.push({
        id: 30,
        title: "Investment Complete",
        description: `${formatDollars(purse.bank)} waits in the bank`,
      });
    }
    if (purse.cayman) icons.push({ id: 31, title: "Cayman Islands Bank", description: formatDollars(purse.cayman) });
    if (purse.vault) icons.push({ id: 32, title: "Property Vault", description: formatDollars(purse.vault) });
    return icons;
  },
  playerPropertySetters: {
    // Replaces the amount instead of adding to it, and rounds it to whole dollars: 10.6 becomes
    // 11.
    wallet(_, player, value) {
      player.money.wallet = Math.round(requireNumber(value, "wallet"));
    },
  },
};
