/** Replies about the item market. One broken value fails the whole reply; lists may be missing. */
import type { JsonValue } from "../../utils/exact_json.ts";
import { asIs, bool, type Kind, listOf, needed, or, type RecordOf, record, text, wholeOf } from "../record.ts";

export const RequestLinks = record({ next: asIs, prev: asIs });
/**
 * Player lists use this record too, so a change here affects more than the market. A reply with a
 * complete list but no `links` is still refused.
 */
export const RequestMetadataWithLinks = record({ links: needed(RequestLinks) });

/**
 * A bonus is nested in the item details, which are nested in a listing, so one bonus without a
 * title is enough to fail the player's whole reply.
 */
export const ItemMarketListingItemBonus = record({
  id: needed(wholeOf),
  title: needed(text),
  description: needed(text),
  value: needed(wholeOf),
});

/** The name is the game's own spelling. */
export const UserItemMarkeListingItemDetails = record({
  id: needed(wholeOf),
  name: needed(text),
  type: needed(text),
  rarity: asIs,
  uid: asIs,
  stats: asIs,
  bonuses: or(listOf(ItemMarketListingItemBonus), () => []),
});

/**
 * The average price belongs to the listing here, whereas in `ItemMarket` it belongs to the item.
 */
export const UserItemMarketListing = record({
  id: needed(wholeOf),
  price: needed(wholeOf),
  average_price: needed(wholeOf),
  amount: needed(wholeOf),
  is_anonymous: needed(bool),
  available: needed(wholeOf),
  item: needed(UserItemMarkeListingItemDetails),
});
export type UserItemMarketListing = RecordOf<typeof UserItemMarketListing>;

/** The player's own listings. */
export const UserItemMarketResponse = record({
  itemmarket: or(listOf(UserItemMarketListing), () => []),
  _metadata: needed(RequestMetadataWithLinks),
});
export type UserItemMarketResponse = RecordOf<typeof UserItemMarketResponse>;

export const ItemMarketItem = record({
  id: needed(wholeOf),
  name: needed(text),
  type: needed(text),
  average_price: needed(wholeOf),
});

/**
 * Both functions return their argument, so this kind neither checks nor converts an element.
 */
const anything: Kind<JsonValue> = { kind: "a value", read: (value) => value, write: (value) => value };

/**
 * The listings are read with `anything`, so code that uses a listing's price or amount must check
 * them itself. The default is a function, which makes a new array at each call instead of sharing
 * one.
 */
export const ItemMarket = record({
  item: needed(ItemMarketItem),
  /** Each an object with "price" and "amount". */
  listings: or(listOf(anything), () => []),
  cache_timestamp: needed(wholeOf),
});
export type ItemMarket = RecordOf<typeof ItemMarket>;

/** The market of one item. */
export const MarketItemMarketResponse = record({
  itemmarket: needed(ItemMarket),
  _metadata: needed(RequestMetadataWithLinks),
});
export type MarketItemMarketResponse = RecordOf<typeof MarketItemMarketResponse>;
