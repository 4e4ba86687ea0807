import { readJsonObject } from "../../utils/exact_json.ts";
import type { ItemType } from "../items/item_type.ts";
import { int, listOf, mapOf, maybe, type RecordOf, record, text } from "../record.ts";
import type { CountryName } from "./country_name.ts";

/** One item in the shops of one country. */
export const ForeignStock = record({
  id: maybe(int),
  name: maybe(text),
  quantity: maybe(int),
  cost: maybe(int),
  countryCode: maybe(text),
});
export type ForeignStock = RecordOf<typeof ForeignStock>;

export const CountryDetails = record({ update: maybe(int), stocks: maybe(listOf(ForeignStock)) });

/** What the sites that collect stocks send: countries by their codes. Times are seconds since the epoch. */
export const ForeignStockInModel = record({ stocks: maybe(mapOf(CountryDetails)), timestamp: maybe(int) });
export type ForeignStockInModel = RecordOf<typeof ForeignStockInModel>;

export const foreignStockInModelFromJson = (text: string): ForeignStockInModel =>
  ForeignStockInModel.fromJson(readJsonObject(text));

/** A stock in a country that is known, however it was told. */
export interface SeenStock {
  id: number;
  name: string;
  quantity: number;
  cost: number;
  countryCode: string;
  country: CountryName;
  /** Seconds since the epoch at which somebody saw it. */
  lastUpdated: number;
}

/** And what it is worth to the player. */
export interface PricedStock extends SeenStock {
  /** "jap-12": it is found by that from one reading to the next. */
  key: string;
  countryFullName: string;
  itemType: ItemType;
  circulation: number;
  /** Profit of one, and of one for each hour of the way there and back. */
  value: number;
  profitPerHour: number;
}

/** "jap-Plush Crane": so the cloud calls it, in its history and in the player's alerts. */
export const stockName = ({ countryCode, name }: Pick<SeenStock, "countryCode" | "name">): string =>
  `${countryCode}-${name}`;
