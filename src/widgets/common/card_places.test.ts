import { expect, test } from "vitest";
import { CardPlaces, commonShift } from "./card_places.ts";

const phone = { width: 412, leastWidth: 352 };
const desk = { width: 800, leastWidth: 352 };

test.each([
  ["below each other on a phone", [92, 92, 92], phone, undefined, [0, 100, 200], 300],
  ["across at the desk", [92, 92, 92], desk, undefined, [0, 0, 100], 200],
  ["in one lane where large text needs the room", [92, 92], { ...desk, leastWidth: 458 }, undefined, [0, 100], 200],
  ["an open one moves only its own lane", [292, 92, 92, 92, 92], desk, undefined, [0, 0, 300, 100, 400], 500],
  // Who stands apart leaves the rest of their row empty.
  ["some apart, above a line", [92, 92, 92, 92], desk, { count: 1, height: 20 }, [0, 128, 128, 228], 328],
  ["a line above all", [92, 92], phone, { count: 0, height: 44 }, [52, 152], 252],
])("cards stand %s", (_, heights, size, apart, tops, total) => {
  const places = new CardPlaces(heights, size, apart);
  expect([heights.map((_, index) => places.of(index).top), places.total]).toEqual([tops, total]);
});

test("what most cards do moves the list, but not when they go different ways", () => {
  expect([commonShift([-100, -100, 300]), commonShift([-100, 200, 300]), commonShift([])]).toEqual([-100, 0, 0]);
});
