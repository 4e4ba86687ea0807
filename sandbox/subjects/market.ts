/*
 * Keeps what players sell in their bazaars and on the item market, and answers the API's requests
 * for it. A player's own listings come from the state alone, whereas the listings of an item mix
 * the players' offers with invented ones, which are computed from seeds and change with time. Both
 * kinds are turned into rows first, and the routes then pass these to the shared pagination.
 */
import { type ApiCall, GameApiError, getRequestedPlayer, paginate } from "../api_call.ts";
import type { Item } from "../catalogue.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import type { Subject } from "../subject.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getItemIdOfType } from "./items.ts";

declare module "../state.ts" {
  interface Player {
    bazaar: { item: number; quantity: number; price: number }[];
    /**
     * `hidden` only shows up as `is_anonymous` in the owner's own list, and `price` is for one
     * piece.
     */
    listings: { id: number; item: number; amount: number; price: number; hidden: boolean }[];
  }
}

/** Returns all listings of an item on the item market, the cheapest first. */
function getListingsOfItem(world: World, item: Item) {
  // The ten-minute period is a seed of the prices and amounts but not of the number of offers, so
  // an item keeps its number of invented offers while their contents change.
  const periodIndex = Math.floor(world.nowSeconds() / (10 * minuteSeconds));
  // With a random number from 0 to 1, a price lies between 97% and 137% of the market value: an
  // item worth 1,000 with 0.5 costs 1,000 * 1.17 = 1,170. The minimum of 1 matters for items of
  // very low value, whose price could otherwise be rounded to 0.
  const unknownOffers = Array.from({ length: seededInteger(3, 140, "offers", item.id) }, (_, n) => ({
    price: Math.max(
      1,
      Math.round(item.marketValue * (0.97 + getSeededRandomNumber("offer", item.id, periodIndex, n) * 0.4)),
    ),
    amount: seededInteger(1, 30, "amount", item.id, periodIndex, n),
  }));
  // Hidden listings count too, because the result doesn't name the seller of any offer.
  const playerOffers = world.state.players.flatMap(({ listings }) =>
    listings.filter((offer) => offer.item === item.id),
  );
  // The sort works on a new array, so the players' lists in the state keep their order. At equal
  // prices, invented offers come before those of players.
  return [...unknownOffers, ...playerOffers.map(({ price, amount }) => ({ price, amount }))].sort(
    (a, b) => a.price - b.price,
  );
}

/**
 * The rarity follows from the item's id, so all listings of the same weapon agree: id 7 gives 7 %
 * 3 = 1, which is orange.
 */
const weaponRarities = ["yellow", "orange", "red"];
/**
 * Describes the caller's listings in the API's format. Only weapons have a rarity, uid, stats and
 * bonuses; other items get null or an empty list. The uid is derived from the listing's id, so it
 * stays the same between requests.
 */
function getOwnListings({ world, caller }: ApiCall) {
  return caller.listings.map((offer) => {
    // Each listing must name an item of the catalogue, or the next line throws.
    const item = world.getItem(offer.item)!;
    const isWeapon = item.weaponType !== null;
    return {
      id: offer.id,
      price: offer.price,
      average_price: item.marketValue,
      amount: offer.amount,
      is_anonymous: offer.hidden,
      available: offer.amount,
      item: {
        id: item.id,
        name: item.name,
        type: item.type,
        rarity: isWeapon ? weaponRarities[item.id % 3] : null,
        uid: isWeapon ? 11_000_000_000 + offer.id : null,
        stats: isWeapon ? { damage: 61.25, accuracy: 48.9, armor: null, quality: 103.4 } : null,
        bonuses: isWeapon ? [{ id: 20, title: "Surprise", description: "12% chance of confetti", value: 12 }] : [],
      },
    };
  });
}

/** Items that players sell in their bazaars and on the item market. */
export const marketSubject: Subject = {
  initialPlayerValueGetters: {
    bazaar({ name }, world) {
      if (name === "TobiasFenn") return [{ item: getItemIdOfType(world, "Candy", 3), quantity: 30, price: 968 }];
      if (name !== "MaraQuill") return [];
      return [
        { item: getItemIdOfType(world, "Plushie", 1), quantity: 12, price: 61_500 },
        { item: getItemIdOfType(world, "Flower", 2), quantity: 3, price: 43_000 },
      ];
    },
    listings: ({ name }, world) =>
      name === "MaraQuill"
        ? [
            { id: 880_231, item: getItemIdOfType(world, "Plushie", 4), amount: 5, price: 58_900, hidden: false },
            { id: 880_977, item: getItemIdOfType(world, "Primary", 0), amount: 1, price: 3_450_000, hidden: true },
          ]
        : [],
  },
  v2UserSelections: {
    bazaar: {
      isPublic: true,
      // Reads the bazaar of the requested player, who can be somebody other than the caller, as
      // the selection is public.
      newFormat: (call) => ({
        bazaar: getRequestedPlayer(call).bazaar.map(({ item, quantity, price }) => {
          const { name, type, marketValue } = call.world.getItem(item)!;
          return { ID: item, name, type, quantity, price, market_price: marketValue };
        }),
      }),
    },
    itemmarket: { newFormat: (call) => ({ itemmarket: getOwnListings(call) }) },
  },
  v2Routes: [
    [
      /^\/user\/itemmarket$/,
      (call) => {
        const { rows, _metadata } = paginate(call, "/user/itemmarket", getOwnListings(call), 100);
        return { itemmarket: rows, _metadata };
      },
    ],
    [
      /^\/market\/(\d+)\/itemmarket$/,
      (call) => {
        const { world, id } = call;
        const item = world.getItem(Number(id));
        // An unknown item has to end here, because the offers are computed from its market value.
        if (!item) throw new GameApiError(6);
        const { rows, _metadata } = paginate(
          call,
          `/market/${item.id}/itemmarket`,
          getListingsOfItem(world, item),
          100,
        );
        // `cache_timestamp` is rounded down to a multiple of 30 seconds: 1,000,045 becomes
        // 1,000,020. Requests within the same half minute thus report the same time.
        return {
          itemmarket: {
            item: { id: item.id, name: item.name, type: item.type, average_price: item.marketValue },
            listings: rows,
            cache_timestamp: world.nowSeconds() - (world.nowSeconds() % 30),
          },
          _metadata,
        };
      },
    ],
  ],
};
