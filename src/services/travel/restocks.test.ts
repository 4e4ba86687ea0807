import { expect, test } from "vitest";
import { getChartSamples, getItemsSoldPerSecond, predictRestock, readStockHistory } from "./restocks.ts";
import { getProfitPerHour, getProfitPerItem } from "./stock_profit.ts";
import { isTourismDay } from "./tourism_day.ts";

const now = 1_700_000_000_000;
const secondsAgo = (seconds: number) => now / 1000 - seconds;
const createHistory = (average: number, emptyAgo: number) =>
  readStockHistory({ restockElapsed: [average], lastEmpty: secondsAgo(emptyAgo) });

test.each([
  [[3600, 3600, 3600, 3600, 3600, 7200], 4200, 83],
  [[3600, 3600, 3600, 3600, 3600], 3600, 0],
  [[], 0, 0],
])(
  "calculates from delays of %j seconds: %i on average, %i percent reliable",
  (restockElapsed, average, reliability) => {
    expect(readStockHistory({ restockElapsed })).toMatchObject({
      averageSoldOutSeconds: average,
      restockReliability: reliability,
    });
  },
);

test.each([
  [3600, 1000, 2600, false],
  [3600, 4000, -400, true],
  [3600, 6000, 1200, false],
  [20_000, 21_000, 19_000, false],
])(
  "expects the restock of an item that returns every %i s and sold out %i s ago in %i s",
  (average, emptyAgo, inSeconds, isOverdue) => {
    expect(predictRestock(createHistory(average, emptyAgo), now)).toEqual({ at: now + inSeconds * 1000, isOverdue });
  },
);

test("treats missing values in a stock's history as unknown", () => {
  const stockHistory = readStockHistory({
    periodicMap: { "100": 5, "50": 7, odd: 3 },
    restockElapsed: null,
    lastEmpty: "?",
  });
  expect(stockHistory).toEqual({
    samples: [
      { at: 50, quantity: 7 },
      { at: 100, quantity: 5 },
    ],
    averageSoldOutSeconds: 0,
    restockReliability: 0,
    lastSoldOutAt: 0,
  });
  expect(predictRestock(stockHistory, now)).toBeNull();
  expect(getItemsSoldPerSecond(readStockHistory({}))).toBe(0);
});

test.each([
  [{ "7000": 0, "8200": 110, "10000": 20 }, 0.05],
  [{ "7000": 0, "8200": 110, "10000": 20, "10900": 0 }, 0.05],
  [{ "7000": 50, "8200": 0 }, 0],
  [{ "7000": 50 }, 0],
  [{ "7000": 50, "8000": 80 }, 0],
])("calculates from the stock history %j that %f items are sold per second", (periodicMap, rate) => {
  expect(getItemsSoldPerSecond(readStockHistory({ periodicMap }))).toBe(rate);
});

test("shortens the chart to twelve hours when there were many restocks", () => {
  const createSamples = (count: number) =>
    Array.from({ length: count * 2 }, (_, n) => ({ at: n * 7200, quantity: n % 2 === 0 ? 9 : 0 }));
  expect(getChartSamples(createSamples(5))).toEqual({ samples: createSamples(5), isCut: false });
  const { samples: last, isCut } = getChartSamples(createSamples(6));
  expect([last.length, last[0]!.at, isCut]).toEqual([7, 5 * 7200, true]);
});

test("subtracts the fee from the selling price, and counts both flights in the hourly profit", () => {
  const profit = getProfitPerItem(10_000, 7000, 10);
  expect([profit, getProfitPerHour(profit, 26), getProfitPerItem(1, 1.5, 0)]).toEqual([2000, 2308, -1]);
});

test.each([
  ["2026-09-26T10:30:00Z", false],
  ["2026-09-26T10:30:01Z", true],
  ["2026-09-28T10:29:59Z", true],
  ["2026-09-28T10:30:00Z", false],
])("knows whether %s is in the tourism event: %s", (time, expected) => {
  expect(isTourismDay(Date.parse(time))).toBe(expected);
});
