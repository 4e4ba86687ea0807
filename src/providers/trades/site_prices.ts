/** Matches the prices of a trading site with the items of a trade. */
import { requireSafeInteger, sumAmounts, type TradeItem, type TradeSide } from "./trade_sides.ts";

export interface PricedItem {
  /** Id of the item, or 0 if the trading site gave only the name. */
  itemId: number;
  name: string;
  quantity: number;
  /** Price of one item. */
  price: number;
  total: number;
  /** The user's profit on the whole quantity, as calculated by the trading site; null if it calculates none. */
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
  /**
   * Names of items for which the trading site gives no price, because it doesn't know or buy them. The user may have
   * priced them since.
   */
  unpricedItemNames: readonly string[];
  /** The trading site's market prices by item id. Sets of items have negative ids. */
  marketPrices: ReadonlyMap<number, number>;
  receipt: Receipt | null;
}

/** Collections of different items that trading sites price as a set, e.g. one flower of each kind. */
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
const findItemSetByName = (name: string) => itemSets.find((set) => set.name === name);

/**
 * Replaces the items of each complete set by one entry for the set. Sets come first. Items without a price aren't used
 * for sets.
 */
export function combineItemsIntoSets(items: readonly PricedItem[]): PricedItem[] {
  let remainingItems = items.map((item) => ({ ...item }));
  const sets: PricedItem[] = [];
  for (const { id: itemId, name, members } of itemSets) {
    const setItems = members.map((member) => remainingItems.find((item) => item.name === member && item.price > 0));
    const quantity = Math.min(...setItems.map((item) => item?.quantity ?? 0));
    if (quantity < 1) continue;
    const price = sumAmounts(setItems.map((item) => item!.price));
    sets.push({ itemId, name, quantity, price, total: requireSafeInteger(price * quantity), profit: null });
    for (const item of setItems) {
      item!.quantity -= quantity;
      item!.total = requireSafeInteger(item!.quantity * item!.price);
    }
    remainingItems = remainingItems.filter((item) => item.quantity > 0);
  }
  return [...sets, ...remainingItems];
}

const isSameItem = (pricedItem: PricedItem, { id, name }: TradeItem) =>
  pricedItem.itemId > 0 && id > 0 ? pricedItem.itemId === id : pricedItem.name === name;

export interface MatchedItem {
  pricedItem: PricedItem;
  /** Market value of the whole quantity minus its price by the trading site; null if the market value is unknown. */
  marketProfit: number | null;
}

/**
 * Finds the market profit of each item that the trading site has priced. `unpricedItems` holds the rest of the trade's
 * items. Throws if the trading site has priced items that aren't in the trade.
 */
export function matchItemsAndCalculateProfits(
  tradeItems: readonly TradeItem[],
  prices: Pick<SitePrices, "items" | "marketPrices">,
) {
  const remainingItems = tradeItems.map((line) => ({ ...line }));
  /**
   * Removes a quantity of matching items from `remainingItems` and returns their market value: null if unknown,
   * undefined if the trade has no such items.
   */
  const takeItems = (isMatchingItem: (line: TradeItem) => boolean, quantity: number): number | null | undefined => {
    const matchingItems = remainingItems.filter((line) => line.quantity > 0 && isMatchingItem(line));
    if (matchingItems.length === 0) return undefined;
    let remainingQuantity = quantity;
    const itemValues = matchingItems.map((line) => {
      const count = Math.min(line.quantity, remainingQuantity);
      remainingQuantity -= count;
      line.quantity -= count;
      line.total = requireSafeInteger(line.quantity * line.unitValue);
      return count > 0 && line.unitValue === 0 ? null : requireSafeInteger(count * line.unitValue);
    });
    if (remainingQuantity > 0) throw new Error("It has priced more than the trade holds");
    return sumUnlessMissing(itemValues);
  };
  const valuedItems = prices.items
    .filter(({ price }) => price > 0)
    .map((pricedItem) => {
      const set = findItemSetByName(pricedItem.name);
      const marketValue = set
        ? sumUnlessMissing(set.members.map((member) => takeItems(({ name }) => name === member, pricedItem.quantity)))
        : takeItems((line) => isSameItem(pricedItem, line), pricedItem.quantity);
      const setMarketPrice = set && prices.marketPrices.get(set.id);
      return {
        pricedItem,
        marketValue:
          setMarketPrice && marketValue !== undefined
            ? requireSafeInteger(setMarketPrice * pricedItem.quantity)
            : marketValue,
      };
    });
  const unpricedItems = remainingItems.filter(({ quantity }) => quantity > 0);
  // Throws if the trading site has priced something that isn't in the trade. If some of the trade's items have no price,
  // that may be a set of them which `itemSets` doesn't know.
  if (unpricedItems.length === 0 && valuedItems.some(({ marketValue }) => marketValue === undefined)) {
    throw new Error("It has priced what isn't in the trade");
  }
  const matchedItems = valuedItems.map(
    ({ pricedItem, marketValue }): MatchedItem => ({
      pricedItem,
      marketProfit: marketValue == null ? null : requireSafeInteger(marketValue - pricedItem.total),
    }),
  );
  return { matchedItems, unpricedItems };
}

/** Returns the sum of the amounts, or the first missing amount (null or undefined). */
function sumUnlessMissing(amounts: readonly (number | null | undefined)[]): number | null | undefined {
  const missing = amounts.findIndex((one) => one == null);
  return missing < 0 ? sumAmounts(amounts as number[]) : amounts[missing];
}

/** Values the trade's items at the trading site's market prices. Items for which it has none keep their value. */
export const revalueItemsAtMarketPrices = (
  tradeItems: readonly TradeItem[],
  marketPrices: ReadonlyMap<number, number>,
): TradeItem[] =>
  tradeItems.map((line) => {
    const unitValue = marketPrices.get(line.id) ?? line.unitValue;
    return { ...line, unitValue, total: requireSafeInteger(unitValue * line.quantity) };
  });

/** Returns whether the other player gives anything that the trading site's total leaves out, e.g. money or shares. */
export const isAnythingOutsideSiteTotal = (
  otherSide: TradeSide,
  unpricedItems: readonly TradeItem[],
  { items, unpricedItemNames }: Pick<SitePrices, "items" | "unpricedItemNames">,
): boolean =>
  unpricedItemNames.some((name) => !items.some((item) => item.name === name && item.price > 0)) ||
  unpricedItems.length > 0 ||
  otherSide.money > 0 ||
  otherSide.properties.length > 0 ||
  otherSide.shares.length > 0;

/**
 * Returns the sum of the items' prices if the trading site's total differs from it, for example by a bonus. Returns null
 * if they are equal, apart from a rounding difference of up to a dollar for each item.
 */
export function getItemSumIfTotalDiffers({ total, items }: Pick<SitePrices, "total" | "items">): number | null {
  const itemSum = sumAmounts(items.map((item) => item.total));
  return Math.abs(total - itemSum) > sumAmounts(items.map(({ quantity }) => quantity)) ? itemSum : null;
}
