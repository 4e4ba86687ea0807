import { int, mapOf, mapOrNone, maybe, type RecordOf, real, record } from "../record.ts";

/** One purchase: the price paid per share, and when in Unix seconds. */
const Transaction = record({ shares: maybe(int), bought_price: maybe(real), time_bought: maybe(int) });

export const Stock = record({
  stock_id: maybe(int),
  total_shares: maybe(int),
  transactions: maybe(mapOf(Transaction)),
});
export type Stock = RecordOf<typeof Stock>;

/** The player's holdings. */
export const StockMarketUserModel = record({ stocks: maybe(mapOrNone(Stock)) });
export type StockMarketUserModel = RecordOf<typeof StockMarketUserModel>;
