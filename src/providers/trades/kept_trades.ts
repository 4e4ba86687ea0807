import { clock } from "../../utils/clock.ts";
import { overReload } from "../../utils/over_reload.ts";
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

const kept = overReload<KeptTrade[]>("kuvo_trades");
const keyOf = ({ site, playerId, tradeId }: Asked) => `${site} ${playerId} ${tradeId}`;
const linesOf = ({ items }: Asked) => items.map(({ name, quantity }) => `${name} x${quantity}`).join("\n");

type Asked = PriceRequest & { site: string };

/** The receipt that the other player may have seen holds after the page has loaded anew, with the player's prices. */
export function keepTrade(asked: Asked, { total, profit, items, missing, receipt }: Told, own: KeptTrade["own"]) {
  // Trades that have no number yet can't be told from one another.
  if (asked.tradeId === 0) return;
  const told = { total, profit, items, missing, receipt };
  const trade = { of: keyOf(asked), lines: linesOf(asked), told, toldMs: clock.now(), own };
  const others = (kept.get() ?? []).filter((one) => one.of !== trade.of);
  kept.set([trade, ...others].slice(0, mostTrades));
}

const find = (asked: Asked) => kept.get()?.find(({ of }) => of === keyOf(asked));

/** Null: the trade has changed since, or it is too long ago. */
export function keptPrices(asked: Asked): Told | null {
  const trade = find(asked);
  return trade?.lines === linesOf(asked) && clock.since(trade.toldMs) < receiptMs ? trade.told : null;
}
export const keptOwnPrices = (asked: Asked): ReadonlyMap<number, number> => new Map(find(asked)?.own);
