/*
 * Stores the prices and receipts of the latest trades as one JSON text in the preferences, so that
 * they outlast the app's run. Keeping a trade reads the whole list, puts the new entry first in
 * place of one with the same key, and writes the list back. The key joins site, player and trade
 * id. Reading a trade's prices needs unchanged items and an entry younger than six hours, while
 * reading the player's own prices needs only the key.
 */
import { int, type Kind, listOf, maybe, needed, type RecordOf, record, text, wholeOf } from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJson, writeJson } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import type { SitePrices } from "./site_prices.ts";
import type { PriceRequest } from "./trade_sites.ts";

type Prices = Omit<SitePrices, "market">;

const Item = record({
  itemId: needed(int),
  name: needed(text),
  quantity: needed(int),
  price: needed(int),
  total: needed(int),
  profit: maybe(int),
});
const Told = record({
  total: needed(int),
  profit: maybe(int),
  items: needed(listOf(Item)),
  missing: needed(listOf(text)),
  receipt: maybe(record({ id: needed(text), message: needed(text), url: needed(text) })),
});
const ownPrice: Kind<[id: number, price: number]> = {
  kind: "an item id with its price",
  // A list with fewer than two numbers counts as unreadable, and numbers after the second are
  // dropped.
  read(value) {
    const [id, price] = listOf(int).read(value) ?? [];
    return id === undefined || price === undefined ? undefined : [id, price];
  },
  write: (value) => value,
};
const KeptTrade = record({
  of: needed(text),
  lines: needed(text),
  told: needed(Told),
  toldMs: needed(wholeOf),
  /** What the player pays. */
  own: needed(listOf(ownPrice)),
});
type KeptTrade = RecordOf<typeof KeptTrade>;
const keptTrades = listOf(KeptTrade);

/** So long a receipt can be changed. */
const receiptMs = 6 * 3_600_000;
const mostTrades = 10;

/**
 * Broken JSON and entries of the wrong shape give an empty list instead of an error, so the next
 * trade that is kept replaces the unreadable text.
 */
async function kept(): Promise<KeptTrade[]> {
  try {
    const trades = keptTrades.read(readJson((await prefs.getTrades()) || "[]"));
    if (trades) return trades;
  } catch {}
  log("The kept trades can't be read");
  return [];
}
const keyOf = ({ site, playerId, tradeId }: Asked) => `${site} ${playerId} ${tradeId}`;
const linesOf = ({ items }: Asked) => items.map(({ name, quantity }) => `${name} x${quantity}`).join("\n");

type Asked = PriceRequest & { site: string };

/** The receipt that the other player may have seen holds when the app is opened anew, with the player's prices. */
export async function keepTrade(
  asked: Asked,
  { total, profit, items, missing, receipt }: Prices,
  own: KeptTrade["own"],
) {
  // Trades that have no number yet can't be told from one another.
  if (asked.tradeId === 0) return;
  const told = { total, profit, items: [...items], missing: [...missing], receipt };
  const trade = { of: keyOf(asked), lines: linesOf(asked), told, toldMs: clock.now(), own };
  const others = (await kept()).filter((one) => one.of !== trade.of);
  // The newest trade stands first, so the cut drops the one kept longest ago: with ten others, the
  // last is lost.
  await prefs.setTrades(writeJson(keptTrades.write([trade, ...others].slice(0, mostTrades))));
}

const find = async (asked: Asked) => (await kept()).find(({ of }) => of === keyOf(asked));

/** Null: the trade has changed since, or it is too long ago. */
export async function keptPrices(asked: Asked): Promise<Prices | null> {
  const trade = await find(asked);
  return trade?.lines === linesOf(asked) && clock.since(trade.toldMs) < receiptMs ? trade.told : null;
}
/**
 * An unknown trade gives an empty map. Items and age aren't compared, so the prices also apply
 * after something was added to the trade.
 */
export const keptOwnPrices = async (asked: Asked): Promise<ReadonlyMap<number, number>> =>
  new Map((await find(asked))?.own);
