import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import type { SitePrices } from "./site_prices.ts";
import type { PriceRequest } from "./trade_sites.ts";

type Told = Omit<SitePrices, "market">;

interface KeptTrade {
  of: string;
  lines: string;
  told: Told;
  toldMs: number;
  /** What the player pays, by item id. */
  own: [id: number, price: number][];
}

/** So long a receipt can be changed. */
const receiptMs = 6 * 3_600_000;
const mostTrades = 10;

async function kept(): Promise<KeptTrade[]> {
  try {
    return JSON.parse((await prefs.getTrades()) || "[]");
  } catch {
    log("The kept trades can't be read");
    return [];
  }
}
const keyOf = ({ site, playerId, tradeId }: Asked) => `${site} ${playerId} ${tradeId}`;
const linesOf = ({ items }: Asked) => items.map(({ name, quantity }) => `${name} x${quantity}`).join("\n");

type Asked = PriceRequest & { site: string };

/** The receipt that the other player may have seen holds when the app is opened anew, with the player's prices. */
export async function keepTrade(asked: Asked, { total, profit, items, missing, receipt }: Told, own: KeptTrade["own"]) {
  // Trades that have no number yet can't be told from one another.
  if (asked.tradeId === 0) return;
  const told = { total, profit, items, missing, receipt };
  const trade = { of: keyOf(asked), lines: linesOf(asked), told, toldMs: clock.now(), own };
  const others = (await kept()).filter((one) => one.of !== trade.of);
  await prefs.setTrades(JSON.stringify([trade, ...others].slice(0, mostTrades)));
}

const find = async (asked: Asked) => (await kept()).find(({ of }) => of === keyOf(asked));

/** Null: the trade has changed since, or it is too long ago. */
export async function keptPrices(asked: Asked): Promise<Told | null> {
  const trade = await find(asked);
  return trade?.lines === linesOf(asked) && clock.since(trade.toldMs) < receiptMs ? trade.told : null;
}
export const keptOwnPrices = async (asked: Asked): Promise<ReadonlyMap<number, number>> =>
  new Map((await find(asked))?.own);
