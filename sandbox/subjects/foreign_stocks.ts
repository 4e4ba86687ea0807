/*
 * Simulates the stocks of foreign shops and the sites that publish them. Deliveries aren't stored
 * but computed from their index with seeded numbers, so the quantity at any moment can be worked
 * out again, and the shops, sites, cloud and history agree with each other. Only the reports of
 * users are stored, separately for each of the two sites. A site serves such a report as long as
 * it is newer than the simulated one.
 */
import { CountryHelper } from "../../src/models/travel/country_name.ts";
import type { Item } from "../catalogue.ts";
import { seededInteger } from "../seeded_random.ts";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import type { Subject } from "../subject.ts";
import { hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { countries } from "./status.ts";

/** Stocks that users have reported to a site, by country code. */
type StockReports = Record<string, { at: number; items: { id: number; quantity: number; cost: number }[] }>;

declare module "../state.ts" {
  interface LocalGameState {
    stockReports: { ovik: StockReports; prometheus: StockReports };
  }
}

interface ForeignShopOffer {
  catalogueItem: Item;
  price: number;
  quantity: number;
}

/**
 * Needs a name that `CountryHelper` knows; the callers here pass names from `countries`.
 */
const getCountryCode = (country: string) => CountryHelper.getCodeFromName(country)!;
/**
 * Is 40% of the market value, so 1,234 gives 494.
 */
const getForeignPrice = (item: Item) => Math.round(item.marketValue * 0.4);

/** Returns the items sold in a country. Plushies and flowers differ between countries. */
function getItemsSoldIn(world: World, country: string): Item[] {
  const n = countries.findIndex(([name]) => name === country);
  return ["Plushie", "Flower", "Drug", "Temporary", "Tool"].map((type) => {
    const itemsOfType = world.items.filter((item) => item.type === type);
    // The country's index wraps around the items of the type: with 4 plushies, index 6 gets the
    // one at index 2. The catalogue needs at least one item of each of these types, or there would
    // be nothing to pick.
    return itemsOfType[n % itemsOfType.length]!;
  });
}

/** Returns the nth delivery of an item: its time and quantity, and when the item sells out. */
function getNthDelivery(country: string, { id }: Item, n: number) {
  // Doesn't depend on `n`, so deliveries are due at regular intervals of 3 to 7 hours and
  // `getLatestDeliveryIndex` can find one by division.
  const intervalSeconds = seededInteger(3 * 60, 7 * 60, "every", country, id) * minuteSeconds;
  // Comes up to an eighth of the interval late, which is at most 30 minutes for 4 hours. The delay
  // differs between deliveries.
  const arrivedAt = n * intervalSeconds + seededInteger(0, intervalSeconds / 8, "late", country, id, n);
  const deliveredQuantity = seededInteger(100, 2400, "brought", country, id, n);
  // Selling out takes 55 to 75% of the interval. Even after the longest delay, the stock is gone
  // at 87.5% of it, before the next delivery, so stocks of two deliveries never overlap.
  return {
    intervalSeconds,
    arrivedAt,
    deliveredQuantity,
    soldOutAt: arrivedAt + Math.round((intervalSeconds * seededInteger(55, 75, "sells", country, id)) / 100),
  };
}

function getLatestDeliveryIndex(country: string, item: Item, at: number) {
  const { intervalSeconds } = getNthDelivery(country, item, 0);
  const n = Math.floor(at / intervalSeconds);
  // The delivery that is due may be late, and then the one before it is still the latest. With an
  // interval of 14,400 and a time of 30,000, `n` is 2 and due at 28,800; if it is 1,500 late, it
  // arrives at 30,300 and the result is 1.
  return getNthDelivery(country, item, n).arrivedAt <= at ? n : n - 1;
}

function getQuantityAt(country: string, item: Item, at: number): number {
  const { arrivedAt, deliveredQuantity, soldOutAt } = getNthDelivery(
    country,
    item,
    getLatestDeliveryIndex(country, item, at),
  );
  // Falls in a straight line, so 1,200 delivered items are 600 halfway. Rounding up keeps at least
  // 1 until the moment of selling out.
  return at >= soldOutAt ? 0 : Math.ceil((deliveredQuantity * (soldOutAt - at)) / (soldOutAt - arrivedAt));
}

export const getOffers = (world: World, country: string): ForeignShopOffer[] =>
  getItemsSoldIn(world, country).map((item) => ({
    catalogueItem: item,
    price: getForeignPrice(item),
    quantity: getQuantityAt(country, item, world.nowSeconds()),
  }));

/** Returns when a country's stocks were last reported. Distant countries are reported less often. */
function getLastReportTime(world: World, country: string, countryIndex: number) {
  // The first country has an interval of 4 minutes, the second 9 and the third 14.
  const intervalSeconds = (4 + countryIndex * 5) * minuteSeconds;
  const reportOffset = seededInteger(0, intervalSeconds, "visited", country);
  // Finds the last point not after now on a grid that is shifted by the offset. With an interval
  // of 240, an offset of 100 and a time of 1,000, that is 3 * 240 + 100 = 820.
  return Math.floor((world.nowSeconds() - reportOffset) / intervalSeconds) * intervalSeconds + reportOffset;
}

type StockSiteName = keyof World["state"]["stockReports"];

/** Returns the stocks as known to a site: the newer of other players' reports and the app's own. */
function createStocksResponse(world: World, site: StockSiteName): ServiceResponse {
  const stocks = countries.map(([country], countryIndex) => {
    const countryCode = getCountryCode(country);
    const at = getLastReportTime(world, country, countryIndex);
    const userReport = world.state.stockReports[site][countryCode];
    const currentItems = getItemsSoldIn(world, country).map((item) => ({
      id: item.id,
      quantity: getQuantityAt(country, item, at),
      cost: getForeignPrice(item),
    }));
    // A user's report replaces the country's whole list; items aren't merged. It gives way once
    // the next simulated report is due, so it lasts for one interval at most.
    const { at: update, items } = userReport && userReport.at > at ? userReport : { at, items: currentItems };
    const namedItems = items.map(({ id, quantity, cost }) => ({
      id,
      name: world.getItem(id)?.name ?? "?",
      quantity,
      cost,
    }));
    return [countryCode, { update, stocks: namedItems }] as const;
  });
  const timestamp = Math.max(...stocks.map(([, { update }]) => update));
  return { body: { stocks: new Map(stocks), timestamp } };
}

function saveStockReport(world: World, site: StockSiteName, body: string): ServiceResponse {
  const { country, items } = JSON.parse(body) as { country: string; items: StockReports[string]["items"] };
  if (!countries.some(([name]) => getCountryCode(name) === country))
    return { status: 400, body: { error: "Where is that?" } };
  // Overwrites the site's earlier report for the country and takes the time from the world's
  // clock, not from the sender.
  world.state.stockReports[site][country] = { at: world.nowSeconds(), items };
  world.save();
  return { body: { message: "Thank you" } };
}

export function handleOvikForeignStocksRequest({
  world,
  method,
  path,
  bodyText,
}: ServiceCall): ServiceResponse | undefined {
  if (path === "/api/v1/travel/export/") return createStocksResponse(world, "ovik");
  if (path === "/api/v1/travel/import/" && method === "POST") return saveStockReport(world, "ovik", bodyText);
  return undefined;
}

/** Returns the stocks in the app's cloud, which are 20 to 50 minutes old. */
export function getCloudStocks(world: World) {
  const entries = countries.flatMap(([country]) =>
    getItemsSoldIn(world, country).map((item) => {
      // Seeded with the country alone, so all its items have the same time.
      const lastUpdated = world.nowSeconds() - seededInteger(20, 50, "copied", country) * minuteSeconds;
      const quantity = getQuantityAt(country, item, lastUpdated);
      const { id, name } = item;
      return [
        `${getCountryCode(country)}-${id}`,
        { country, name, quantity, id, cost: getForeignPrice(item), lastUpdated },
      ] as const;
    }),
  );
  return Object.fromEntries(entries);
}

/** Returns the cloud's history of one stock, such as "jap-Plush Crane", for the last day. */
export function getStockHistory(world: World, name: string) {
  // The code ends at the first hyphen, and the item's name may contain more of them. For a name of
  // another form both parts are undefined, nothing is found and the function returns undefined.
  const [, code, itemName] = /^([a-z]+)-(.+)$/.exec(name) ?? [];
  const country = countries.find(([one]) => getCountryCode(one) === code)?.[0];
  const item = country && getItemsSoldIn(world, country).find((one) => one.name === itemName);
  if (!item) return undefined;
  const now = world.nowSeconds();
  const latestDeliveryIndex = getLatestDeliveryIndex(country, item, now);
  // The newest comes first, which the calculations below rely on.
  const deliveries = Array.from({ length: 12 }, (_, deliveriesAgo) =>
    getNthDelivery(country, item, latestDeliveryIndex - deliveriesAgo),
  );
  // A day has 96 quarters of an hour, and one more sample includes both ends. The times are
  // multiples of 15 minutes, the last one being at or just before now.
  const samples = Array.from(
    { length: 97 },
    (_, n) => now - (now % (15 * minuteSeconds)) - 24 * hourSeconds + n * 15 * minuteSeconds,
  );
  // The latest delivery may still be on sale; without it, the first entry tells when the stock
  // last ran out.
  const soldOutDeliveries = deliveries.filter(({ soldOutAt }) => soldOutAt <= now);
  // `restockElapsed` holds how long the shelves were empty before each delivery. The oldest
  // delivery has no earlier one to compare with, so 12 deliveries give 11 values.
  return {
    periodicMap: Object.fromEntries(samples.map((at) => [String(at), getQuantityAt(country, item, at)])),
    restockElapsed: deliveries.slice(0, -1).map(({ arrivedAt }, n) => arrivedAt - deliveries[n + 1]!.soldOutAt),
    lastEmpty: soldOutDeliveries[0]?.soldOutAt ?? 0,
  };
}

/** Stocks in foreign shops, and the sites that collect them. The shops themselves are in `foreign_shops.ts`. */
export const foreignStocksSubject: Subject = {
  initialLocalGameValueGetters: { stockReports: () => ({ ovik: {}, prometheus: {} }) },
  outsideServiceHandlersByName: {
    prometheus({ world, method, path, bodyText }) {
      if (path !== "/api/travel") return undefined;
      return method === "POST"
        ? saveStockReport(world, "prometheus", bodyText)
        : createStocksResponse(world, "prometheus");
    },
  },
};
