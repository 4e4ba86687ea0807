import { expect, test } from "vitest";
import { distributeCards } from "./card_columns.ts";
import { cardNames } from "./cards/cards.ts";

const heights: Record<string, number> = { Events: 1200, Misc: 400, Bars: 240 };
const getHeight = (name: string) => heights[name] ?? 100;

test("gives a long card few neighbours, and keeps the player's order within each column", () => {
  for (const order of [cardNames, cardNames.toReversed()]) {
    const columns = distributeCards(order, 3, getHeight);
    for (const column of columns) expect(column).toEqual(order.filter((name) => column.includes(name)));
    expect(columns.flat().toSorted()).toEqual(order.toSorted());
    const counts = columns.map((column) => column.length);
    expect(columns.findIndex((column) => column.includes("Events"))).toBe(counts.indexOf(Math.min(...counts)));
    expect(Math.min(...counts)).toBeGreaterThan(0);
  }
  expect(distributeCards(cardNames, 1, getHeight)).toEqual([cardNames]);
});
