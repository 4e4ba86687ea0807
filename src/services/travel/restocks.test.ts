import { expect, test } from "vitest";
import { depletionRate, nextRestock, readHistory, recentSamples } from "./restocks.ts";
import { profitOf, profitPerHourOf } from "./stock_profit.ts";
import { isTourismDay } from "./tourism_day.ts";

const now = 1_700_000_000_000;
const ago = (seconds: number) => now / 1000 - seconds;
const history = (average: number, emptyAgo: number) =>
  readHistory({ restockElapsed: [average], lastEmpty: ago(emptyAgo) });

test.each([
  [[3600, 3600, 3600, 3600, 3600, 7200], 4200, 83],
  [[3600, 3600, 3600, 3600, 3600], 3600, 0],
  [[], 0, 0],
])("restocks after %j seconds: %i on average, reliable by %i percent", (restockElapsed, average, reliability) => {
  expect(readHistory({ restockElapsed })).toMatchObject({ average, reliability });
});

test.each([
  [3600, 1000, 2600, false],
  [3600, 4000, -400, true],
  [3600, 6000, 1200, false],
  [20_000, 21_000, 19_000, false],
])("comes every %i s, sold out %i s ago: next in %i s", (average, emptyAgo, inSeconds, isOverdue) => {
  expect(nextRestock(history(average, emptyAgo), now)).toEqual({ at: now + inSeconds * 1000, isOverdue });
});

test("what is missing in a history is unknown, and no reason to give the rest up", () => {
  const past = readHistory({ periodicMap: { "100": 5, "50": 7, odd: 3 }, restockElapsed: null, lastEmpty: "?" });
  expect(past).toEqual({
    samples: [
      { at: 50, quantity: 7 },
      { at: 100, quantity: 5 },
    ],
    average: 0,
    reliability: 0,
    lastEmpty: 0,
  });
  expect(nextRestock(past, now)).toBeNull();
  expect(depletionRate(readHistory({}))).toBe(0);
});

test.each([
  [{ "7000": 0, "8200": 110, "10000": 20 }, 0.05],
  [{ "7000": 50, "8200": 0 }, 0],
  [{ "7000": 50 }, 0],
  [{ "7000": 50, "8000": 80 }, 0],
])("%j sells %f a second", (periodicMap, rate) => {
  expect(depletionRate(readHistory({ periodicMap }))).toBe(rate);
});

test("with many restocks the chart has the last twelve hours", () => {
  const samples = (count: number) =>
    Array.from({ length: count * 2 }, (_, n) => ({ at: n * 7200, quantity: n % 2 === 0 ? 9 : 0 }));
  expect(recentSamples(samples(5))).toEqual({ samples: samples(5), isCut: false });
  const { samples: last, isCut } = recentSamples(samples(6));
  expect([last.length, last[0]!.at, isCut]).toEqual([7, 5 * 7200, true]);
});

test("the fee goes off what an item sells for, and an hour's profit counts the way back", () => {
  const value = profitOf(10_000, 7000, 10);
  expect([value, profitPerHourOf(value, 26), profitOf(1, 1.5, 0)]).toEqual([2000, 2308, -1]);
});

test.each([
  ["2026-09-26T10:30:00Z", false],
  ["2026-09-26T10:30:01Z", true],
  ["2026-09-28T10:29:59Z", true],
  ["2026-09-28T10:30:00Z", false],
])("at %s players carry twice as much: %s", (time, isIt) => {
  expect(isTourismDay(Date.parse(time))).toBe(isIt);
});
