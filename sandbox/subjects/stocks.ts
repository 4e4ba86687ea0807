/*
 * Simulates a stock market whose prices follow from the clock alone, and keeps what players have
 * bought. A company's position in `stockCompanies` plus one is its stock id, so inserting or
 * moving a row changes the meaning of stored purchases. Prices aren't stored:
 * `getCurrentSharePrice` calculates them from id and time, both for the text in trades and for the
 * `zendra` selection. The perks and the `user` selection start from `sharePurchases` and need no
 * current price.
 */
import { requireOwnPlayer, toKeyedObject } from "../api_call.ts";
import type { Player } from "../state.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { escapeHtml, formatDollars } from "../texts.ts";
import { daySeconds, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /**
     * One entry for each purchase, so the same stock can occur more than once. `stock` counts from
     * 1, and `price` is per share.
     */
    sharePurchases: { stock: number; shares: number; price: number; at: number }[];
  }
}

/** Companies: acronym, name, average share price, number of shares, reward for shareholders, shares needed for it. */
const stockCompanies = [
  ["TEA", "Teapot & Daughters", 312.4, 41_000_000, "50 points", 500_000],
  ["FOG", "Foghorn Insurance", 88.75, 120_000_000, "10% cheaper hospital bills", 1_000_000],
  ["OTR", "Otter Shipping", 1204.1, 9_500_000, "A crate of cargo", 100_000],
  ["LMP", "Lamplighter Energy", 512, 33_000_000, "An energy drink pack", 750_000],
  ["PPR", "Paper Boats Media", 41.08, 310_000_000, "A weekly newspaper bonus", 2_000_000],
  ["BRS", "Brass Band Audio", 233.33, 62_000_000, "25 happiness a day", 400_000],
  ["KEY", "Keyhole Security", 745.9, 18_000_000, "Better locks at home", 250_000],
  ["SOU", "Soup Kitchens United", 19.99, 800_000_000, "A bowl of soup", 5_000_000],
  ["CLD", "Slow Clouds Aviation", 990.5, 12_000_000, "Shorter flights", 300_000],
  ["MOS", "Moss & Fern", 150.25, 75_000_000, "A bunch of flowers", 600_000],
] as const;

/** Returns the current price in dollars, which changes every second around the average. */
export function getCurrentSharePrice(world: World, stock: number) {
  // Stock 1 is at index 0. An id without a company throws here, because `!` only silences the type
  // checker.
  const averagePrice = stockCompanies[stock - 1]![2];
  const epochHours = world.nowSeconds() / hourSeconds;
  // Two waves, about 107 and 19 hours long, add up to at most 8% in either direction: TEA, with an
  // average of 312.40, stays between 287.41 and 337.39. The stock id shifts both waves so that
  // companies don't rise and fall together.
  const priceChange = 0.06 * Math.sin(epochHours / 17 + stock) + 0.02 * Math.sin(epochHours / 3 + stock * 2);
  return Math.round(averagePrice * (1 + priceChange) * 100) / 100;
}

/** Formats shares in a trade: "TEA x10 at $312.40 ($3,124)". */
export function formatSharesWithPrice(world: World, stock: number, shares: number): string {
  const price = getCurrentSharePrice(world, stock);
  const priceText = price.toLocaleString("en-US", { minimumFractionDigits: 2 });
  return `${stockCompanies[stock - 1]![0]} x${shares} at $${priceText} (${formatDollars(price * shares)})`;
}

/**
 * Exactly the required number is enough: a purchase of 500,000 TEA shares gives "+ 50 points".
 */
export const getStockPerks = ({ sharePurchases }: Player) =>
  sharePurchases
    .filter((shareholding) => shareholding.shares >= stockCompanies[shareholding.stock - 1]![5])
    .map(({ stock }) => `+ ${stockCompanies[stock - 1]![4]}`);

export const stocksSubject: Subject = {
  initialPlayerValueGetters: {
    sharePurchases: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: [
          { stock: 1, shares: 500_000, price: 301.22, at: now - 90 * daySeconds },
          { stock: 8, shares: 2_000, price: 21.5, at: now - 30 * daySeconds },
          { stock: 8, shares: 1_000, price: 18, at: now - 12 * daySeconds },
        ],
      }),
      () => [],
    ),
  },
  v1Selections: {
    user: {
      // Groups the purchases by stock. For MaraQuill's initial purchases, stock 8 gets one entry
      // with 3,000 shares in total and two transactions.
      stocks(call) {
        const { sharePurchases } = requireOwnPlayer(call);
        return {
          stocks: toKeyedObject(
            [...new Set(sharePurchases.map(({ stock }) => stock))],
            (stock) => stock,
            (stock) => {
              // The position must be added before filtering, because it becomes the transaction
              // id. MaraQuill's purchases of stock 8 get 6,000,001 and 6,000,002; if they were
              // numbered after filtering, ids would repeat between stocks.
              const ownedShares = sharePurchases
                .map((shareholding, n) => ({ ...shareholding, n }))
                .filter((held) => held.stock === stock);
              return {
                stock_id: stock,
                total_shares: ownedShares.reduce((sum, shareholding) => sum + shareholding.shares, 0),
                transactions: toKeyedObject(
                  ownedShares,
                  ({ n }) => 6_000_000 + n,
                  ({ shares: count, price, at }) => ({ shares: count, bought_price: price, time_bought: at }),
                ),
              };
            },
          ),
        };
      },
    },
    zendra: {
      stocks: ({ world }) => ({
        stocks: new Map(
          stockCompanies.map(([acronym, name, , shares, description, requirement], n) => {
            // Calculated once so that the price and the market value agree: at 312.40, TEA's
            // 41,000,000 shares are worth 12,808,400,000.
            const price = getCurrentSharePrice(world, n + 1);
            return [
              String(n + 1),
              {
                stock_id: n + 1,
                name: escapeHtml(name),
                acronym,
                current_price: price,
                market_cap: Math.round(price * shares),
                total_shares: shares,
                benefit: { frequency: 7, requirement, description },
              },
            ];
          }),
        ),
      }),
    },
  },
};
