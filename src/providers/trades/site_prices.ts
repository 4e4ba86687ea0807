/** What a trader's site pays for the other side's items, laid against the trade's own lines. */
import { exact, sumOf, type TradeItem, type TradeSide } from "./trade_lines.ts";

export interface PricedItem {
  /** 0: the site knows it by name only. */
  itemId: number;
  name: string;
  quantity: number;
  /** For one. */
  price: number;
  total: number;
  /** As the site counts it; null: it doesn't. */
  profit: number | null;
}

export interface Receipt {
  id: string;
  /** For the other player. */
  message: string;
  url: string;
}

export interface SitePrices {
  total: number;
  profit: number | null;
  items: readonly PricedItem[];
  /** Names that the site doesn't know or buy. */
  missing: readonly string[];
  /** The site's market prices by item id; sets have ids below 0. */
  market: ReadonlyMap<number, number>;
  receipt: Receipt | null;
}

/** A complete collection counts as one thing. */
export const itemSets: readonly { id: number; name: string; members: readonly string[] }[] = [
  {
    id: -1,
    name: "Flower Set",
    members: [
      "Dahlia",
      "Orchid",
      "African Violet",
      "Cherry Blossom",
      "Peony",
      "Ceibo Flower",
      "Edelweiss",
      "Crocus",
      "Heather",
      "Tribulus Omanense",
      "Banana Orchid",
    ],
  },
  {
    id: -2,
    name: "Plushie Set",
    members: [
      "Jaguar Plushie",
      "Lion Plushie",
      "Panda Plushie",
      "Monkey Plushie",
      "Chamois Plushie",
      "Wolverine Plushie",
      "Nessie Plushie",
      "Red Fox Plushie",
      "Camel Plushie",
      "Kitten Plushie",
      "Teddy Bear Plushie",
      "Sheep Plushie",
      "Stingray Plushie",
    ],
  },
];
const setOf = (name: string) => itemSets.find((set) => set.name === name);

/** Complete sets among them stand as one row each, before the rest. What the site doesn't pay for completes none. */
export function withSets(items: readonly PricedItem[]): PricedItem[] {
  let rest = items.map((item) => ({ ...item }));
  const sets: PricedItem[] = [];
  for (const { id: itemId, name, members } of itemSets) {
    const found = members.map((member) => rest.find((item) => item.name === member && item.price > 0));
    const quantity = Math.min(...found.map((item) => item?.quantity ?? 0));
    if (quantity < 1) continue;
    const price = sumOf(found.map((item) => item!.price));
    sets.push({ itemId, name, quantity, price, total: exact(price * quantity), profit: null });
    for (const item of found) {
      item!.quantity -= quantity;
      item!.total = exact(item!.quantity * item!.price);
    }
    rest = rest.filter((item) => item.quantity > 0);
  }
  return [...sets, ...rest];
}

const isSame = (priced: PricedItem, { id, name }: TradeItem) =>
  priced.itemId > 0 && id > 0 ? priced.itemId === id : priced.name === name;

export interface Matched {
  priced: PricedItem;
  /** What the market pays more than the site; null: the market's price is unknown. */
  marketProfit: number | null;
}

/** The priced rows with what they bring, and the lines of the trade that they leave over. Throws when they don't fit. */
export function matchPrices(lines: readonly TradeItem[], prices: Pick<SitePrices, "items" | "market">) {
  const rest = lines.map((line) => ({ ...line }));
  /** What the market pays for them. Null: nobody knows; undefined: the trade has none. */
  const take = (isIt: (line: TradeItem) => boolean, quantity: number): number | null | undefined => {
    const fitting = rest.filter((line) => line.quantity > 0 && isIt(line));
    if (fitting.length === 0) return undefined;
    let missing = quantity;
    const worths = fitting.map((line) => {
      const count = Math.min(line.quantity, missing);
      missing -= count;
      line.quantity -= count;
      line.total = exact(line.quantity * line.unit);
      return count > 0 && line.unit === 0 ? null : exact(count * line.unit);
    });
    if (missing > 0) throw new Error("It has priced more than the trade holds");
    return allOf(worths);
  };
  const rows = prices.items
    .filter(({ price }) => price > 0)
    .map((priced) => {
      const set = setOf(priced.name);
      const worth = set
        ? allOf(set.members.map((member) => take(({ name }) => name === member, priced.quantity)))
        : take((line) => isSame(priced, line), priced.quantity);
      const ofSet = set && prices.market.get(set.id);
      return { priced, worth: ofSet && worth !== undefined ? exact(ofSet * priced.quantity) : worth };
    });
  const left = rest.filter(({ quantity }) => quantity > 0);
  // It may know more kinds of sets than the app: those are made of what is left.
  if (left.length === 0 && rows.some(({ worth }) => worth === undefined)) {
    throw new Error("It has priced what isn't in the trade");
  }
  const matched = rows.map(
    ({ priced, worth }): Matched => ({ priced, marketProfit: worth == null ? null : exact(worth - priced.total) }),
  );
  return { matched, left };
}

/** Their sum, unless one of them is unknown. */
function allOf(amounts: readonly (number | null | undefined)[]): number | null | undefined {
  const missing = amounts.findIndex((one) => one == null);
  return missing < 0 ? sumOf(amounts as number[]) : amounts[missing];
}

/** Lines by what the site says that the market pays. */
export const revalued = (lines: readonly TradeItem[], market: ReadonlyMap<number, number>): TradeItem[] =>
  lines.map((line) => {
    const unit = market.get(line.id) ?? line.unit;
    return { ...line, unit, total: exact(unit * line.quantity) };
  });

/** Whether the site's total leaves out something that the other side gives. */
export const isIncomplete = (side: TradeSide, left: readonly TradeItem[], prices: SitePrices): boolean =>
  prices.missing.length > 0 ||
  left.length > 0 ||
  side.money > 0 ||
  side.properties.length > 0 ||
  side.shares.length > 0;
