import { CountryHelper } from "../../src/models/travel/country_name.ts";
import type { Item } from "../catalogue.ts";
import { between } from "../chance.ts";
import type { ServiceCall, ServiceReply } from "../services.ts";
import type { Subject } from "../subject.ts";
import { hour, minute } from "../times.ts";
import type { World } from "../world.ts";
import { countries } from "./status.ts";

/** What the sites that collect stocks were sent, by country code. */
type Reports = Record<string, { at: number; items: { id: number; quantity: number; cost: number }[] }>;

declare module "../state.ts" {
  interface State {
    stockReports: { ovik: Reports; prometheus: Reports };
  }
}

interface Offer {
  item: Item;
  price: number;
  left: number;
}

const codeOf = (country: string) => CountryHelper.getCodeFromName(country)!;
const priceOf = (item: Item) => Math.round(item.marketValue * 0.4);

/** Each country has plushies and flowers of its own, and something of the rest. */
function soldIn(world: World, country: string): Item[] {
  const n = countries.findIndex(([name]) => name === country);
  return ["Plushie", "Flower", "Drug", "Temporary", "Tool"].map((type) => {
    const all = world.items.filter((item) => item.type === type);
    return all[n % all.length]!;
  });
}

/** The so many-th ship with this: when it came, how much it brought, and when the last piece was sold. */
function shipment(country: string, { id }: Item, n: number) {
  const every = between(3 * 60, 7 * 60, "every", country, id) * minute;
  const came = n * every + between(0, every / 8, "late", country, id, n);
  const brought = between(100, 2400, "brought", country, id, n);
  return { every, came, brought, empty: came + Math.round((every * between(55, 75, "sells", country, id)) / 100) };
}

function latest(country: string, item: Item, at: number) {
  const { every } = shipment(country, item, 0);
  const n = Math.floor(at / every);
  return shipment(country, item, n).came <= at ? n : n - 1;
}

function leftAt(country: string, item: Item, at: number): number {
  const { came, brought, empty } = shipment(country, item, latest(country, item, at));
  return at >= empty ? 0 : Math.ceil((brought * (empty - at)) / (empty - came));
}

export const offersIn = (world: World, country: string): Offer[] =>
  soldIn(world, country).map((item) => ({ item, price: priceOf(item), left: leftAt(country, item, world.now()) }));

/** When somebody last told a site of a country: seldom of those far away. */
function visited(world: World, country: string, far: number) {
  const every = (4 + far * 5) * minute;
  const offset = between(0, every, "visited", country);
  return Math.floor((world.now() - offset) / every) * every + offset;
}

type Site = keyof World["state"]["stockReports"];

/** All that is on sale, as one of the sites knows it: from other players, or from the app since then. */
function giveStocks(world: World, site: Site): ServiceReply {
  const stocks = countries.map(([country], far) => {
    const code = codeOf(country);
    const at = visited(world, country, far);
    const told = world.state.stockReports[site][code];
    const seen = soldIn(world, country).map((item) => ({
      id: item.id,
      quantity: leftAt(country, item, at),
      cost: priceOf(item),
    }));
    const { at: update, items } = told && told.at > at ? told : { at, items: seen };
    const named = items.map(({ id, quantity, cost }) => ({ id, name: world.item(id)?.name ?? "?", quantity, cost }));
    return [code, { update, stocks: named }] as const;
  });
  const timestamp = Math.max(...stocks.map(([, { update }]) => update));
  return { body: { stocks: new Map(stocks), timestamp } };
}

function takeStocks(world: World, site: Site, body: string): ServiceReply {
  const { country, items } = JSON.parse(body) as { country: string; items: Reports[string]["items"] };
  if (!countries.some(([name]) => codeOf(name) === country)) return { status: 400, body: { error: "Where is that?" } };
  world.state.stockReports[site][country] = { at: world.now(), items };
  world.save();
  return { body: { message: "Thank you" } };
}

export function ovikTravel({ world, method, path, body }: ServiceCall): ServiceReply | undefined {
  if (path === "/api/v1/travel/export/") return giveStocks(world, "ovik");
  if (path === "/api/v1/travel/import/" && method === "POST") return takeStocks(world, "ovik", body);
  return undefined;
}

/** The app's own copy in the cloud, which is a little behind. */
export function restocks(world: World) {
  const entries = countries.flatMap(([country]) =>
    soldIn(world, country).map((item) => {
      const lastUpdated = world.now() - between(20, 50, "copied", country) * minute;
      const quantity = leftAt(country, item, lastUpdated);
      const { id, name } = item;
      return [`${codeOf(country)}-${id}`, { country, name, quantity, id, cost: priceOf(item), lastUpdated }] as const;
    }),
  );
  return Object.fromEntries(entries);
}

/** What the cloud has seen of one stock, "jap-Plush Crane", within a day. */
export function stockHistory(world: World, name: string) {
  const [, code, itemName] = /^([a-z]+)-(.+)$/.exec(name) ?? [];
  const country = countries.find(([one]) => codeOf(one) === code)?.[0];
  const item = country && soldIn(world, country).find((one) => one.name === itemName);
  if (!item) return undefined;
  const now = world.now();
  const last = latest(country, item, now);
  const ships = Array.from({ length: 12 }, (_, back) => shipment(country, item, last - back));
  const samples = Array.from({ length: 97 }, (_, n) => now - (now % (15 * minute)) - 24 * hour + n * 15 * minute);
  const emptied = ships.filter(({ empty }) => empty <= now);
  return {
    periodicMap: Object.fromEntries(samples.map((at) => [String(at), leftAt(country, item, at)])),
    restockElapsed: ships.slice(0, -1).map(({ came }, n) => came - ships[n + 1]!.empty),
    lastEmpty: emptied[0]?.empty ?? 0,
  };
}

/** What is sold abroad, and who knows of it. The shops themselves are elsewhere. */
export const foreignStocks: Subject = {
  state: { stockReports: () => ({ ovik: {}, prometheus: {} }) },
  services: {
    prometheus({ world, method, path, body }) {
      if (path !== "/api/travel") return undefined;
      return method === "POST" ? takeStocks(world, "prometheus", body) : giveStocks(world, "prometheus");
    },
  },
};
