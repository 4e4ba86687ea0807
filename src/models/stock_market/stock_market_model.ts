import { JsonObject } from "../../utils/exact_json.ts";
import { int, type Kind, mapOf, maybe, type RecordOf, real, record, text } from "../record.ts";

const listed = record({
  stock_id: maybe(int),
  name: maybe(text),
  acronym: maybe(text),
  current_price: maybe(real),
  market_cap: maybe(int),
  total_shares: maybe(int),
  benefit: maybe(record({ frequency: maybe(int), requirement: maybe(int), description: maybe(text) })),
});

/** One listed company. What stands beside the game's figures is filled in by the alerts page and not stored. */
export type StockMarketStock = RecordOf<typeof listed> & {
  /** 1: the player holds shares. */
  owned: number;
  alertGain: number | null;
  alertLoss: number | null;
  gain: number | null;
  percentageGain: number | null;
  sharesOwned: number | null;
};

const stockFromJson = (json: JsonObject): StockMarketStock => ({
  ...listed.fromJson(json),
  owned: 0,
  alertGain: null,
  alertLoss: null,
  gain: null,
  percentageGain: null,
  sharesOwned: null,
});

export const StockMarketStock: Kind<StockMarketStock> = {
  kind: listed.kind,
  read: (value) => (value instanceof JsonObject ? stockFromJson(value) : undefined),
  write: listed.write,
};

export const StockMarketModel = record({ stocks: maybe(mapOf(StockMarketStock)) });
export type StockMarketModel = RecordOf<typeof StockMarketModel>;
