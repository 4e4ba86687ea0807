/** Matches the prices of a trading site with the items of a trade. */
import { requireExact, sumOf, type TradeItem, type TradeSide } from "./trade_sides.ts";

export interface PricedItem {
  /** Id of the item, or 0 if the site gave only the name. */
  itemId: number;
  name: string;
  quantity: number;
  /** Price of one item. */
  price: number;
  total: number;
  /** Profit calculated by the site, or null if it gives none. */
  profit: number | null;
}

export interface Receipt {
  id: string;
  /** Text to send to the other player. */
  message: string;
  url: string;
}

export interface SitePrices {
  total: number;
  profit: number | null;
  items: readonly PricedItem[];
  /** Names of items that the site doesn't know or buy. */
  missing: readonly string[];
  /** The site's market prices by item id. Sets of items have negative ids. */
  market: ReadonlyMap<number, number>;
  receipt: Receipt | null;
}

/** Collections of items that are traded as a set. */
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
const findItemSet = (name: string) => itemSets.find((set) => set.name === name);

/** Combines complete sets of items into one entry each, listed first. Items without a price aren't used for sets. */
export function combineSets(items: readonly PricedItem[]): PricedItem[] {
  let remainingItems = items.map((item) => ({ ...item }));
  const sets: PricedItem[] = [];
  for (const { id: itemId, name, members } of itemSets) {
    const setItems = members.map((member) => remainingItems.find((item) => item.name === member && item.price > 0));
    const quantity = Math.min(...setItems.map((item) => item?.quantity ?? 0));
    if (quantity < 1) continue;
    const price = sumOf(setItems.map((item) => item!.price));
    sets.push({ itemId, name, quantity, price, total: requireExact(price * quantity), profit: null });
    for (const item of setItems) {
      item!.quantity -= quantity;
      item!.total = requireExact(item!.quantity * item!.price);
    }
    remainingItems = remainingItems.filter((item) => item.quantity > 0);
  }
  return [...sets, ...remainingItems];
}

const isSameItem = (priced: PricedItem, { id, name }: TradeItem) =>
  priced.itemId > 0 && id > 0 ? priced.itemId === id : priced.name === name;

export interface MatchedItem {
  priced: PricedItem;
  /** Market value minus the site's price, or null if the market value is unknown. */
  marketProfit: number | null;
}

/**
 * Matches priced items with the items of the trade. `unpricedItems` holds the items without a price. Throws if the site
 * has priced items that aren't in the trade.
 */
export function matchPrices(lines: readonly TradeItem[], prices: Pick<SitePrices, "items" | "market">) {
  const remainingItems = lines.map((line) => ({ ...line }));
  /**
   * Removes a quantity of matching items from `remainingItems` and returns their market value: null if unknown,
   * undefined if the trade has no such items.
   */
  const takeItems = (isIt: (line: TradeItem) => boolean, quantity: number): number | null | undefined => {
    const matchingItems = remainingItems.filter((line) => line.quantity > 0 && isIt(line));
    if (matchingItems.length === 0) return undefined;
    let missing = quantity;
    const itemValues = matchingItems.map((line) => {
      const count = Math.min(line.quantity, missing);
      missing -= count;
      line.quantity -= count;
      line.total = requireExact(line.quantity * line.unitValue);
      return count > 0 && line.unitValue === 0 ? null : requireExact(count * line.unitValue);
    });
    if (missing > 0) throw new Error("It has priced more than the trade holds");
    return sumUnlessMissing(itemValues);
  };
  const rows = prices.items
    .filter(({ price }) => price > 0)
    .map((priced) => {
      const set = findItemSet(priced.name);
      const marketValue = set
        ? sumUnlessMissing(set.members.map((member) => takeItems(({ name }) => name === member, priced.quantity)))
        : takeItems((line) => isSameItem(priced, line), priced.quantity);
      const ofSet = set && prices.market.get(set.id);
      return {
        priced,
        worth: ofSet && marketValue !== undefined ? requireExact(ofSet * priced.quantity) : marketValue,
      };
    });
  const unpricedItems = remainingItems.filter(({ quantity }) => quantity > 0);
  // The site may know sets that the app doesn't know. Such sets consist of the remaining items.
  if (unpricedItems.length === 0 && rows.some(({ worth }) => worth === undefined)) {
    throw new Error("It has priced what isn't in the trade");
  }
  const matchedItems = rows.map(
    ({ priced, worth }): MatchedItem => ({
      priced,
      marketProfit: worth == null ? null : requireExact(worth - priced.total),
    }),
  );
  return { matchedItems, unpricedItems };
}

/** Returns the sum of the amounts, or the first missing amount (null or undefined). */
function sumUnlessMissing(amounts: readonly (number | null | undefined)[]): number | null | undefined {
  const missing = amounts.findIndex((one) => one == null);
  return missing < 0 ? sumOf(amounts as number[]) : amounts[missing];
}

/** Returns the items, valued at the site's market prices where it has one. */
export const applyMarketPrices = (lines: readonly TradeItem[], market: ReadonlyMap<number, number>): TradeItem[] =>
  lines.map((line) => {
    const unitValue = market.get(line.id) ?? line.unitValue;
    return { ...line, unitValue, total: requireExact(unitValue * line.quantity) };
  });

/** Returns whether the other side gives something that isn't part of the site's total. */
export const isIncomplete = (side: TradeSide, unpricedItems: readonly TradeItem[], prices: SitePrices): boolean =>
  prices.missing.length > 0 ||
  unpricedItems.length > 0 ||
  side.money > 0 ||
  side.properties.length > 0 ||
  side.shares.length > 0;
