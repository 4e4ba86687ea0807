import {
  int,
  listOf,
  nullable,
  type RecordOf,
  record,
  required,
  text,
  truncatedInt,
  type ValueType,
} from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJson, writeJson } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import type { SitePrices } from "./site_prices.ts";
import type { TradeDetails } from "./trade_sites.ts";

type SavableSitePrices = Omit<SitePrices, "marketPrices">;

const SavedItem = record({
  itemId: required(int),
  name: required(text),
  quantity: required(int),
  price: required(int),
  total: required(int),
  profit: nullable(int),
});
const SavedPrices = record({
  total: required(int),
  profit: nullable(int),
  items: required(listOf(SavedItem)),
  missing: required(listOf(text)),
  receipt: nullable(record({ id: required(text), message: required(text), url: required(text) })),
});
const itemPricePairType: ValueType<[id: number, price: number]> = {
  typeName: "an item id with its price",
  readValueOrUndefined(value) {
    const [id, price] = listOf(int).readValueOrUndefined(value) ?? [];
    return id === undefined || price === undefined ? undefined : [id, price];
  },
  writeValue: (value) => value,
};
const SavedTrade = record({
  /** Identifies the trade (`getTradeKey`). */
  of: required(text),
  /** The items for which the prices were requested, one per line. */
  lines: required(text),
  /** The trading site's response: prices for the trade's items. */
  told: required(SavedPrices),
  /** When the trading site sent the prices, in epoch milliseconds. */
  toldMs: required(truncatedInt),
  /** What the user pays for items, by item id. */
  own: required(listOf(itemPricePairType)),
});
type SavedTrade = RecordOf<typeof SavedTrade>;
const savedTradeListType = listOf(SavedTrade);

/** Time during which a receipt can be changed. Older saved prices aren't used. */
const receiptEditWindowMs = 6 * 3_600_000;
const maxSavedTrades = 10;

async function loadSavedTrades(): Promise<SavedTrade[]> {
  try {
    const trades = savedTradeListType.readValueOrUndefined(readJson((await prefs.getTrades()) || "[]"));
    if (trades) return trades;
  } catch {}
  log("The kept trades can't be read");
  return [];
}
/** Returns the items as text, one per line, to recognise a trade whose items have changed. */
const formatItemLinesForComparison = ({ sellerItems }: TradeDetailsWithPricingSite) =>
  sellerItems.map(({ name, quantity }) => `${name} x${quantity}`).join("\n");

type TradeDetailsWithPricingSite = TradeDetails & { site: string };
type TradeIdentity = Omit<TradeDetailsWithPricingSite, "userName" | "sellerItems">;

/**
 * Returns the trading site, the user's id and the trade's id. A trade that has just begun has no id in its address; the
 * text of the heading, which names the other player, replaces it.
 */
const getTradeKey = ({ site, ownPlayerId, tradeId, sellerHeadingHtml }: TradeIdentity) =>
  `${site} ${ownPlayerId} ${tradeId || sellerHeadingHtml.replace(/<[^>]*>/g, "").trim()}`;

/** Returns what was saved for a trade. Ignores old data without an id: they belong to an earlier trade by then. */
const findTrade = (trades: readonly SavedTrade[], trade: TradeIdentity): SavedTrade | undefined =>
  trades.find(
    ({ of, toldMs }) =>
      of === getTradeKey(trade) && (trade.tradeId > 0 || clock.getMsSince(toldMs) < receiptEditWindowMs),
  );

let lastSave: Promise<void> = Promise.resolve();

/** Changes the stored list. Each change waits for the last one, because it begins with the list that is stored then. */
function changeSavedTrades(change: (trades: readonly SavedTrade[]) => SavedTrade[]): Promise<void> {
  const nextSave = lastSave.then(async () => {
    const newTrades = change(await loadSavedTrades());
    await prefs.setTrades(writeJson(savedTradeListType.writeValue(newTrades)));
  });
  lastSave = nextSave.catch(() => undefined);
  return nextSave;
}

/**
 * Saves the prices and the receipt of a trade, so that the other player's link to the receipt stays valid after a
 * reload. `userPriceChanges`: prices that the user has set, by item id; null removes one. The others stay, because they
 * may come from another tab with the same trade.
 */
export function saveTrade(
  siteTrade: TradeDetailsWithPricingSite,
  { total, profit, items, unpricedItemNames, receipt }: SavableSitePrices,
  userPriceChanges: ReadonlyMap<number, number | null> = new Map(),
): Promise<void> {
  return changeSavedTrades((trades) => {
    const savedTrade = findTrade(trades, siteTrade);
    const userPrices = new Map([...(savedTrade?.own ?? []), ...userPriceChanges]);
    const trade = {
      of: getTradeKey(siteTrade),
      lines: formatItemLinesForComparison(siteTrade),
      told: { total, profit, items: [...items], missing: [...unpricedItemNames], receipt },
      toldMs: clock.now(),
      own: [...userPrices].filter((pair): pair is [number, number] => pair[1] !== null),
    };
    return [trade, ...trades.filter((one) => one !== savedTrade)].slice(0, maxSavedTrades);
  });
}

/** Deletes what was saved for a trade without an id, because another trade with the same player has begun. */
export const deleteSavedTradeWithoutId = (newTrade: TradeIdentity): Promise<void> =>
  changeSavedTrades((trades) => trades.filter(({ of }) => of !== getTradeKey({ ...newTrade, tradeId: 0 })));

/**
 * Moves what was saved for a trade before it had an id to its id. Otherwise, the next trade with the same player would
 * begin with the user's prices for this one.
 */
export const moveSavedTradeToId = (tradeWithId: TradeIdentity): Promise<void> =>
  changeSavedTrades((trades) => {
    const tradeWithoutId = { ...tradeWithId, tradeId: 0 };
    const savedWithoutId = findTrade(trades, tradeWithoutId);
    if (!savedWithoutId) return [...trades];
    const userPrices = new Map([...(findTrade(trades, tradeWithId)?.own ?? []), ...savedWithoutId.own]);
    const [keyWithoutId, key] = [getTradeKey(tradeWithoutId), getTradeKey(tradeWithId)];
    return [
      { ...savedWithoutId, of: key, own: [...userPrices] },
      ...trades.filter(({ of }) => of !== keyWithoutId && of !== key),
    ];
  });

async function findSavedTrade(siteTrade: TradeDetailsWithPricingSite) {
  await lastSave;
  return findTrade(await loadSavedTrades(), siteTrade);
}

/** Returns the saved prices of a trade, or null if its items have changed or the prices are too old. */
export async function loadSitePricesOfSavedTrade(
  siteTrade: TradeDetailsWithPricingSite,
): Promise<SavableSitePrices | null> {
  const trade = await findSavedTrade(siteTrade);
  if (trade?.lines !== formatItemLinesForComparison(siteTrade) || clock.getMsSince(trade.toldMs) >= receiptEditWindowMs)
    return null;
  const { missing: unpricedItemNames, ...otherFields } = trade.told;
  return { ...otherFields, unpricedItemNames };
}
/** Returns the prices that the user has set for items of a trade, by item id. */
export const loadUserPricesOfSavedTrade = async (
  siteTrade: TradeDetailsWithPricingSite,
): Promise<ReadonlyMap<number, number>> => new Map((await findSavedTrade(siteTrade))?.own);
