/*
 * Checks the distribution of the cards over columns, with both the default order and its reverse,
 * so that the result doesn't depend on where the long card comes.
 */
import { expect, test } from "vitest";
import { cardNames } from "./cards/cards.ts";
import { inColumns } from "./columns.ts";

const heights: Record<string, number> = { Events: 1200, Misc: 400, Bars: 240 };
const heightOf = (name: string) => heights[name] ?? 100;

test("beside a long card the others share what is left, each column in the player's order", () => {
  for (const order of [cardNames, cardNames.toReversed()]) {
    const columns = inColumns(order, 3, heightOf);
    for (const column of columns) expect(column).toEqual(order.filter((name) => column.includes(name)));
    expect(columns.flat().toSorted()).toEqual(order.toSorted());
    const counts = columns.map((column) => column.length);
    // At 1200, "Events" is as high as twelve ordinary cards, so its column must end up with the
    // fewest.
    expect(columns.findIndex((column) => column.includes("Events"))).toBe(counts.indexOf(Math.min(...counts)));
    expect(Math.min(...counts)).toBeGreaterThan(0);
  }
  expect(inColumns(cardNames, 1, heightOf)).toEqual([cardNames]);
});
