import { int, mapOf, maybe, notStored, type RecordOf, real, record, text } from "../record.ts";

const figure = notStored((): number | null => null);

/** The stock's reward for its shareholders. */
const Benefit = record({ frequency: maybe(int), requirement: maybe(int), description: maybe(text) });

/** One listed company. What stands below the game's figures is filled in from the player's holdings and alerts. */
export const StockMarketStock = record({
  stock_id: maybe(int),
  name: maybe(text),
  acronym: maybe(text),
  current_price: maybe(real),
  market_cap: maybe(int),
  total_shares: maybe(int),
  benefit: maybe(Benefit),
  /** 1: the player holds shares. */
  owned: notStored(() => 0),
  alertGain: figure,
  alertLoss: figure,
  gain: figure,
  percentageGain: figure,
  sharesOwned: figure,
});
export type StockMarketStock = RecordOf<typeof StockMarketStock>;

export const StockMarketModel = record({ stocks: maybe(mapOf(StockMarketStock)) });
export type StockMarketModel = RecordOf<typeof StockMarketModel>;
