/*
 * Checks the layout arithmetic on plain numbers, without drawing anything: where cards and divider
 * stand, and by how much a reordered list has moved.
 */
import { expect, test } from "vitest";
import { CardPlaces, commonShift } from "./card_places.ts";

/**
 * With the gap of 8, each row is 100 high. At width 800 two columns fit while rem is 16 (792 /
 * 352), but only one at 20.8 (792 / 455.2).
 */
const rows = (count: number, apart: number, width: number, rem: number) => {
  const places = new CardPlaces(count, apart, { width, height: 92, rem });
  const tops = Array.from({ length: count }, (_, index) => places.of(index).top);
  return { tops, divider: places.divider, total: places.total };
};

test.each([
  [
    { count: 5, apart: 0, width: 412, rem: 16 },
    { tops: [0, 100, 200, 300, 400], divider: null, total: 500 },
  ],
  [
    { count: 5, apart: 5, width: 800, rem: 16 },
    { tops: [0, 0, 100, 100, 200], divider: null, total: 300 },
  ],
  [
    { count: 2, apart: 0, width: 800, rem: 20.8 },
    { tops: [0, 100], divider: null, total: 200 },
  ],
  // Who stands apart leaves the rest of their row empty.
  [
    { count: 5, apart: 1, width: 800, rem: 16 },
    { tops: [0, 128, 128, 228, 228], divider: 100, total: 328 },
  ],
])(
  "cards stand beside each other where there is room, the pinned ones apart: %o",
  ({ count, apart, width, rem }, places) => {
    expect(rows(count, apart, width, rem)).toEqual(places);
  },
);

test("what most cards do moves the list, but not when they go different ways", () => {
  // Two of three is a majority; three different shifts have none.
  expect([commonShift([-100, -100, 300]), commonShift([-100, 200, 300]), commonShift([])]).toEqual([-100, 0, 0]);
});
