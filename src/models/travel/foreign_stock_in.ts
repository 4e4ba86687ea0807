import { readJsonObject } from "../../utils/exact_json.ts";
import type { ItemType } from "../items/item_type.ts";
import { int, listOf, mapOf, nullable, type RecordOf, record, text } from "../record.ts";
import type { CountryName } from "./country_name.ts";

/** How many pieces of an item a country's shops have in stock, and their price. */
export const ForeignStock = record({
  id: nullable(int),
  name: nullable(text),
  quantity: nullable(int),
  cost: nullable(int),
  countryCode: nullable(text),
});
export type ForeignStock = RecordOf<typeof ForeignStock>;

/** The stocks of one country. `update` is when a player reported them, in epoch seconds. */
export const CountryDetails = record({ update: nullable(int), stocks: nullable(listOf(ForeignStock)) });

/** The response of a website that collects foreign stocks, by country code. `timestamp` is in epoch seconds. */
export const ForeignStockInModel = record({ stocks: nullable(mapOf(CountryDetails)), timestamp: nullable(int) });
export type ForeignStockInModel = RecordOf<typeof ForeignStockInModel>;

export const foreignStockInModelFromJson = (text: string): ForeignStockInModel =>
  ForeignStockInModel.fromJson(readJsonObject(text));

/** The stock of an item in a country, in the same form for all websites that report foreign stocks. */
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

/** The stock of an item in a country, with the user's profit from buying it there and selling it at home. */
export interface PricedStock extends ReportedStock {
  /** Country code and item id, such as "jap-12". Identifies the stock across updates. */
  key: string;
  countryFullName: string;
  itemType: ItemType;
  circulation: number;
  /** The user's profit from one piece of the item; negative for a loss. */
  value: number;
  /** The same profit divided by the hours of the flights there and back. */
  profitPerHour: number;
}

/** Returns the key under which the alert server watches a foreign stock, such as "jap-Plush Crane". */
export const getStockAlertKey = ({ countryCode, name }: Pick<ReportedStock, "countryCode" | "name">): string =>
  `${countryCode}-${name}`;
