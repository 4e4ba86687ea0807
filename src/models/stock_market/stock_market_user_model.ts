import { JsonObject } from "../../utils/exact_json.ts";
import { int, mapOf, maybe, type RecordOf, real, record } from "../record.ts";

const Transaction = record({ shares: maybe(int), bought_price: maybe(real), time_bought: maybe(int) });
export const Stock = record({
  stock_id: maybe(int),
  total_shares: maybe(int),
  transactions: maybe(mapOf(Transaction)),
});

const fields = record({ stocks: maybe(mapOf(Stock)) });

/** The player's holdings. */
export type StockMarketUserModel = RecordOf<typeof fields>;

export const StockMarketUserModel = {
  ...fields,
  fromJson: (json: JsonObject): StockMarketUserModel =>
    // Without any holding the game sends a list.
    fields.fromJson(Array.isArray(json.get("stocks")) ? new JsonObject([["stocks", new JsonObject()]]) : json),
};
