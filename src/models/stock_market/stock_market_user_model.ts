import { int, mapOf, mapTypeAcceptingEmptyList, nullable, type RecordOf, real, record } from "../record.ts";

/** One purchase of shares by the user, with the price per share and the time in epoch seconds. */
const Transaction = record({ shares: nullable(int), bought_price: nullable(real), time_bought: nullable(int) });

/** The user's shares of one company. */
export const Stock = record({
  stock_id: nullable(int),
  total_shares: nullable(int),
  transactions: nullable(mapOf(Transaction)),
});
export type Stock = RecordOf<typeof Stock>;

/** The game's response with the user's shares, by company id. */
export const StockMarketUserModel = record({ stocks: nullable(mapTypeAcceptingEmptyList(Stock)) });
export type StockMarketUserModel = RecordOf<typeof StockMarketUserModel>;
