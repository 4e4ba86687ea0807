import { readJsonObject } from "../../utils/exact_json.ts";
import type { ItemType } from "../items/item_type.ts";
import { int, listOf, mapOf, nullable, type RecordOf, record, text } from "../record.ts";
import type { CountryName } from "./country_name.ts";

/** The stock of one item in one country. */
export const ForeignStock = record({
  id: nullable(int),
  name: nullable(text),
  quantity: nullable(int),
  cost: nullable(int),
  countryCode: nullable(text),
});
export type ForeignStock = RecordOf<typeof ForeignStock>;

/** The stocks of one country, and when they were reported. */
export const CountryDetails = record({ update: nullable(int), stocks: nullable(listOf(ForeignStock)) });

/** The response of the sites that collect foreign stocks, with countries by code. Times are epoch seconds. */
export const ForeignStockInModel = record({ stocks: nullable(mapOf(CountryDetails)), timestamp: nullable(int) });
export type ForeignStockInModel = RecordOf<typeof ForeignStockInModel>;

export const foreignStockInModelFromJson = (text: string): ForeignStockInModel =>
  ForeignStockInModel.fromJson(readJsonObject(text));

/** A foreign stock, independent of the source that reported it. */
export interface ReportedStock {
  id: number;
  name: string;
  quantity: number;
  cost: number;
  countryCode: string;
  country: CountryName;
  /** When the stock was reported, in epoch seconds. */
  lastUpdated: number;
}

/** A foreign stock with its value for the user. */
export interface PricedStock extends ReportedStock {
  /** Country code and item id, such as "jap-12". Identifies the stock across updates. */
  key: string;
  countryFullName: string;
  itemType: ItemType;
  circulation: number;
  /** Profit per item, and the same per hour of flight in both directions. */
  value: number;
  profitPerHour: number;
}

/** Returns the name by which the cloud knows this stock, such as "jap-Plush Crane". */
export const getStockAlertName = ({ countryCode, name }: Pick<ReportedStock, "countryCode" | "name">): string =>
  `${countryCode}-${name}`;
