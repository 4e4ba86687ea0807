/**
 * Responses about the item market. One value of the wrong type makes the whole response invalid; lists may be missing.
 */
import type { JsonValue } from "../../utils/exact_json.ts";
import {
  anyJsonOrNull,
  bool,
  listOf,
  type RecordOf,
  record,
  required,
  text,
  truncatedInt,
  type ValueType,
  withDefault,
} from "../record.ts";

/** Addresses of the next and the previous page of a long response. */
export const RequestLinks = record({ next: anyJsonOrNull, prev: anyJsonOrNull });
export const RequestMetadataWithLinks = record({ links: required(RequestLinks) });

export const ItemMarketListingItemBonus = record({
  id: required(truncatedInt),
  title: required(text),
  description: required(text),
  value: required(truncatedInt),
});

/** The misspelled name follows the game's API documentation. */
export const UserItemMarkeListingItemDetails = record({
  id: required(truncatedInt),
  name: required(text),
  type: required(text),
  rarity: anyJsonOrNull,
  uid: anyJsonOrNull,
  stats: anyJsonOrNull,
  bonuses: withDefault(listOf(ItemMarketListingItemBonus), () => []),
});

export const UserItemMarketListing = record({
  id: required(truncatedInt),
  price: required(truncatedInt),
  average_price: required(truncatedInt),
  amount: required(truncatedInt),
  is_anonymous: required(bool),
  available: required(truncatedInt),
  item: required(UserItemMarkeListingItemDetails),
});
export type UserItemMarketListing = RecordOf<typeof UserItemMarketListing>;

/** The user's own listings on the item market. */
export const UserItemMarketResponse = record({
  itemmarket: withDefault(listOf(UserItemMarketListing), () => []),
  _metadata: required(RequestMetadataWithLinks),
});
export type UserItemMarketResponse = RecordOf<typeof UserItemMarketResponse>;

export const ItemMarketItem = record({
  id: required(truncatedInt),
  name: required(text),
  type: required(text),
  average_price: required(truncatedInt),
});

const anyJson: ValueType<JsonValue> = {
  typeName: "a value",
  readValueOrUndefined: (value) => value,
  writeValue: (value) => value,
};

export const ItemMarket = record({
  item: required(ItemMarketItem),
  /** Each listing is an object with "price" and "amount". */
  listings: withDefault(listOf(anyJson), () => []),
  cache_timestamp: required(truncatedInt),
});
export type ItemMarket = RecordOf<typeof ItemMarket>;

/** The market listings of one item. */
export const MarketItemMarketResponse = record({
  itemmarket: required(ItemMarket),
  _metadata: required(RequestMetadataWithLinks),
});
export type MarketItemMarketResponse = RecordOf<typeof MarketItemMarketResponse>;
