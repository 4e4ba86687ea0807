import { int, mapOf, memoryOnly, nullable, type RecordOf, real, record, text } from "../record.ts";

const memoryOnlyNumber = memoryOnly((): number | null => null);

/** The reward that a company pays to its shareholders. */
const Benefit = record({ frequency: nullable(int), requirement: nullable(int), description: nullable(text) });

/** A company on the stock market. The fields from `owned` on are filled in from the user's shares and alerts. */
export const StockMarketStock = record({
  stock_id: nullable(int),
  name: nullable(text),
  acronym: nullable(text),
  current_price: nullable(real),
  market_cap: nullable(int),
  total_shares: nullable(int),
  benefit: nullable(Benefit),
  /** 1 if the user owns shares, else 0. */
  owned: memoryOnly(() => 0),
  /** Share prices at or above and at or below which the user gets an alert. */
  alertGain: memoryOnlyNumber,
  alertLoss: memoryOnlyNumber,
  /** The user's profit in money; negative for a loss. */
  gain: memoryOnlyNumber,
  percentageGain: memoryOnlyNumber,
  sharesOwned: memoryOnlyNumber,
});
export type StockMarketStock = RecordOf<typeof StockMarketStock>;

/** All companies on the stock market by id. */
export const StockMarketModel = record({ stocks: nullable(mapOf(StockMarketStock)) });
export type StockMarketModel = RecordOf<typeof StockMarketModel>;
