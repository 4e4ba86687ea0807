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

/** Complete sets among them stand as one row each, before the rest. */
export function withSets(items: readonly PricedItem[]): PricedItem[] {
  let rest = items.map((item) => ({ ...item }));
  const sets: PricedItem[] = [];
  for (const { id: itemId, name, members } of itemSets) {
    const found = members.map((member) => rest.find((item) => item.name === member));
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

/** The priced rows with what they bring, and the lines of the trade that they leave over. */
export function matchPrices(lines: readonly TradeItem[], prices: Pick<SitePrices, "items" | "market">) {
  const left = lines.map((line) => ({ ...line }));
  const take = (line: TradeItem | undefined, quantity: number) => {
    if (!line) return;
    line.quantity = Math.max(0, line.quantity - quantity);
    line.total = exact(line.quantity * line.unit);
  };
  const matched: Matched[] = [];
  for (const priced of prices.items.filter(({ price }) => price > 0)) {
    const { quantity, price, total, name } = priced;
    const set = setOf(name);
    const covered = set
      ? set.members.map((member) => left.find((line) => line.name === member))
      : [left.find((line) => line.quantity > 0 && isSame(priced, line))];
    const unit =
      (set && prices.market.get(set.id)) ||
      (covered.every((line) => line && line.unit > 0) ? sumOf(covered.map((line) => line!.unit)) : null);
    const count = set ? quantity : Math.min(quantity, covered[0]?.quantity ?? 0);
    matched.push({ priced, marketProfit: unit === null ? null : exact(unit * count - (set ? total : price * count)) });
    for (const line of covered) take(line, quantity);
  }
  return { matched, left: left.filter(({ quantity }) => quantity > 0) };
}

/** Whether the site's total leaves out something that the other side gives. */
export const isIncomplete = (side: TradeSide, left: readonly TradeItem[], prices: SitePrices): boolean =>
  prices.missing.length > 0 ||
  left.length > 0 ||
  side.money > 0 ||
  side.properties.length > 0 ||
  side.shares.length > 0;
