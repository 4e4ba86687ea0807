import { expect, test } from "vitest";
import { distributeCards } from "./card_columns.ts";
import { cardNamesInDefaultOrder } from "./cards/cards.ts";

const cardHeights: Record<string, number> = { Events: 1200, Misc: 400, Bars: 240 };
const getHeight = (name: string) => cardHeights[name] ?? 100;

test("gives a long card few neighbours, and keeps the player's order within each column", () => {
  for (const cardOrder of [cardNamesInDefaultOrder, cardNamesInDefaultOrder.toReversed()]) {
    const columns = distributeCards(cardOrder, 3, getHeight);
    for (const column of columns) expect(column).toEqual(cardOrder.filter((name) => column.includes(name)));
    expect(columns.flat().toSorted()).toEqual(cardOrder.toSorted());
    const cardCounts = columns.map((column) => column.length);
    expect(columns.findIndex((column) => column.includes("Events"))).toBe(cardCounts.indexOf(Math.min(...cardCounts)));
    expect(Math.min(...cardCounts)).toBeGreaterThan(0);
  }
  expect(distributeCards(cardNamesInDefaultOrder, 1, getHeight)).toEqual([cardNamesInDefaultOrder]);
});
