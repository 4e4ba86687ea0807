import { int, mapOf, memoryOnly, nullable, type RecordOf, real, record, text } from "../record.ts";

const memoryOnlyNumber = memoryOnly((): number | null => null);

/** What a company regularly gives to players who own enough shares. */
const Benefit = record({ frequency: nullable(int), requirement: nullable(int), description: nullable(text) });

/** A company on the game's stock market. The app adds the user's shares and alerts, from the field `owned` on. */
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
  /** The user gets an alert when the share price rises to `alertGain` or falls to `alertLoss`; null: no alert. */
  alertGain: memoryOnlyNumber,
  alertLoss: memoryOnlyNumber,
  /** The user's profit with all shares of the company, in money; negative for a loss. */
  gain: memoryOnlyNumber,
  percentageGain: memoryOnlyNumber,
  sharesOwned: memoryOnlyNumber,
});
export type StockMarketStock = RecordOf<typeof StockMarketStock>;

/** The game's response with all companies on the stock market by id. */
export const StockMarketModel = record({ stocks: nullable(mapOf(StockMarketStock)) });
export type StockMarketModel = RecordOf<typeof StockMarketModel>;
