/*
 * Checks the sums of a trade from two ends. Texts of one trade side are parsed into a total and
 * the names of items without a value, and a site's prices are matched with the trade's items to
 * get profits and what the site leaves unpaid. Market values come from a small fixed table, so
 * that expected totals can be worked out by hand. Small helpers build both kinds of items and
 * shorten results to texts that are easy to compare.
 */
import { expect, test } from "vitest";
import {
  combineItemsIntoSets,
  isAnythingOutsideSiteTotal,
  itemSets,
  matchItemsAndCalculateProfits,
  type PricedItem,
} from "./site_prices.ts";
import {
  AmountTooLargeError,
  type ItemIdsAndValuesByName,
  parseTradeSide,
  type TradeItem,
  type TradeSideTexts,
} from "./trade_sides.ts";

/**
 * The second name contains " x", which also precedes a count. The third value is so large that
 * 1,000 pieces still fit into a safe integer, but 1,001 don't.
 */
const marketValues: ItemIdsAndValuesByName = new Map([
  ["Teapot", { id: 1, value: 250 }],
  ["Box x Two", { id: 2, value: 10 }],
  ["Golden Anchor", { id: 3, value: 9_000_000_000_000 }],
]);
const parseSide = (texts: Partial<TradeSideTexts>) =>
  parseTradeSide({ money: [], items: [], properties: [], shares: [], ...texts }, marketValues);

// The optional last value names the items expected to lack a value. Box x Two occurs 3 + 1 times
// at 10, which makes 40. The shares give 125 + 2,469 = 2,594, although 2 × 1,234.56 is 2,469.12.
test.each<[string, Partial<TradeSideTexts>, number, string?]>([
  ["nothing", { money: ["No money in trade"], items: ["No items in trade"], shares: ["No shares in trade"] }, 0],
  ["money", { money: ["$1,234,567"] }, 1_234_567],
  ["a count with a comma", { items: ["Teapot x1,250"] }, 312_500],
  ["one", { items: ["Teapot"] }, 250],
  ["a name that looks like a count", { items: ["Box x Two x3", "Box x Two"] }, 40],
  ["shares", { shares: ["FHG x10 at $12.50 ($125)", "TCP x2 at $1,234.56 ($2,469)"] }, 2_594],
  ["shares without cents", { shares: ["FHG x10 at $12 ($120)"] }, 120],
  ["items of unknown value", { items: ["Riddle x2", "Teapot"], shares: ["FHG"] }, 250, "Riddle, FHG"],
  ["a home", { properties: ["Private Island (4,225 happiness)"] }, 0],
])("adds up a side with %s, and lists items without a value", (_, texts, total, unvalued = "") => {
  const tradeSide = parseSide(texts);
  expect([tradeSide.totalWithoutProperties, tradeSide.unvaluedItemNames.join(", ")]).toEqual([total, unvalued]);
});

test("rejects amounts that a number can't hold exactly", () => {
  // 1,001 × 9,000,000,000,000 is 9,009,000,000,000,000, above the largest safe integer,
  // 9,007,199,254,740,991.
  expect(() => parseSide({ items: ["Golden Anchor x1,001"] })).toThrow(AmountTooLargeError);
  // This is 2^53 + 1, which a number would silently round to 9,007,199,254,740,992.
  expect(() => parseSide({ money: ["$9,007,199,254,740,993"] })).toThrow(AmountTooLargeError);
});

test("adds up a hundred random trades", () => {
  const getRandomInt = (limit: number) => Math.floor(Math.random() * limit);
  for (let n = 0; n < 100; n++) {
    const money = getRandomInt(1e9);
    // Gives 0 to 5 lines of 1 to 5,000 teapots, so both an empty side and counts with and without
    // commas can occur.
    const counts = Array.from({ length: getRandomInt(6) }, () => 1 + getRandomInt(5000));
    const texts = counts.map((count) => `Teapot x${count.toLocaleString("en-US")}`);
    const expected = money + counts.reduce((sum, count) => sum + count * 250, 0);
    expect(parseSide({ money: [`$${money.toLocaleString("en-US")}`], items: texts }).totalWithoutProperties).toBe(
      expected,
    );
  }
});

/**
 * The tests need the first set to be the flowers, with a Dahlia among them.
 */
const flowers = itemSets[0]!.members;
const createPricedItem = (name: string, quantity: number, price: number, itemId = 0): PricedItem => ({
  itemId,
  name,
  quantity,
  price,
  total: quantity * price,
  profit: null,
});
const createTradeItem = (name: string, quantity: number, unitValue: number, id = 0): TradeItem => ({
  id,
  name,
  quantity,
  unitValue,
  total: quantity * unitValue,
});
const formatResult = ({ matchedItems, unpricedItems }: ReturnType<typeof matchItemsAndCalculateProfits>) => [
  matchedItems.map(
    ({ pricedItem: { name, quantity, total }, marketProfit }) => `${name} x${quantity} $${total} ${marketProfit}`,
  ),
  unpricedItems.map(({ name, quantity, total }) => `${name} x${quantity} $${total}`),
];

test("combines complete collections into sets, and lists the remaining items separately", () => {
  const lines = flowers.map((name) => createTradeItem(name, name === "Dahlia" ? 3 : 2, 100));
  const items = combineItemsIntoSets(flowers.map((name) => createPricedItem(name, name === "Dahlia" ? 3 : 2, 90)));
  // Eleven flowers at 90 make 990, so two sets cost 1,980. The sets' market price, stored under
  // the id -1, gives 2 × 1,200 - 1,980 = 420. The third Dahlia has no market price and falls back
  // on its trade value: 100 - 90 = 10.
  expect(formatResult(matchItemsAndCalculateProfits(lines, { items, marketPrices: new Map([[-1, 1200]]) }))).toEqual([
    ["Flower Set x2 $1980 420", "Dahlia x1 $90 10"],
    [],
  ]);
  const itemsWithUnpaidDahlia = combineItemsIntoSets(
    flowers.map((name) => createPricedItem(name, 2, name === "Dahlia" ? 0 : 90)),
  );
  // All three Dahlias of the trade are expected at their trade value, though the site lists only
  // two.
  expect(
    formatResult(matchItemsAndCalculateProfits(lines, { items: itemsWithUnpaidDahlia, marketPrices: new Map() }))[1],
  ).toEqual(["Dahlia x3 $300"]);
});

test("lists items that the site doesn't pay for, and marks its total as incomplete", () => {
  const lines = [
    createTradeItem("Teapot", 5, 250, 1),
    createTradeItem("Riddle", 1, 0),
    createTradeItem("Box x Two", 2, 10, 2),
  ];
  // Covers items that are matched by id, matched by name, and without a price.
  const items = [
    createPricedItem("TEAPOT", 3, 200, 1),
    createPricedItem("Box x Two", 2, 5),
    createPricedItem("Riddle", 1, 0),
  ];
  const result = matchItemsAndCalculateProfits(lines, { items, marketPrices: new Map() });
  // The paid teapots give 3 × 250 - 600 = 150, and the other two keep their trade value of 500. A
  // price of 0 counts as no price.
  expect(formatResult(result)).toEqual([
    ["TEAPOT x3 $600 150", "Box x Two x2 $10 10"],
    ["Teapot x2 $500", "Riddle x1 $0"],
  ]);
  // Lists two equal items separately, as the game does with weapons. The site combines them.
  const separateTeapots = [createTradeItem("Teapot", 1, 250, 1), createTradeItem("Teapot", 1, 250, 1)];
  // Both trade lines use up the site's single line: 2 × 250 - 400 = 100.
  expect(
    formatResult(
      matchItemsAndCalculateProfits(separateTeapots, {
        items: [createPricedItem("Teapot", 2, 200, 1)],
        marketPrices: new Map(),
      }),
    ),
  ).toEqual([["Teapot x2 $400 100"], []]);
  const prices = { items, unpricedItemNames: [] };
  expect(isAnythingOutsideSiteTotal(parseSide({}), result.unpricedItems, prices)).toBe(true);
  // The Riddle at price 0 among the items doesn't count by itself.
  expect(isAnythingOutsideSiteTotal(parseSide({}), [], prices)).toBe(false);
  expect(isAnythingOutsideSiteTotal(parseSide({ money: ["$5"] }), [], prices)).toBe(true);
  // Names what the site listed without a price: the user has priced one of these items since.
  const isIncomplete = (name: string) =>
    isAnythingOutsideSiteTotal(parseSide({}), [], { items, unpricedItemNames: [name] });
  expect(["Riddle", "Box x Two"].map(isIncomplete)).toEqual([true, false]);
});
