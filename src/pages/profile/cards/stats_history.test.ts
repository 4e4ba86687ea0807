/*
 * Checks how the stats history is filtered, judged for age and turned into percentages, with a
 * fixed `now` so that each age in days is exact.
 */
import { expect, test } from "vitest";
import { Datum } from "../../../models/profile/stats_chart_model.ts";
import { getOldDataWarning, getPointsOfLastMonths, getStatPercentages } from "./stats_history.ts";

const daySeconds = 86_400;
const now = 1_700_000_000;
/**
 * Rounds to whole seconds, because a fraction such as 30.9 days may not give an exact product.
 * Null creates a point without a time.
 */
const createPoint = (daysAgo: number | null) => ({
  ...Datum.createEmptyRecord(),
  timestamp: daysAgo === null ? null : now - Math.round(daysAgo * daySeconds),
});

// The rows lie on both sides of each limit: 30.9 days are cut to 30, below 31, and 5.9 days to 5,
// which isn't more than 5.
test.each([
  [30.9, false, null],
  [31, false, "ZS sent data older than 1 month"],
  [5.9, true, null],
  [6, true, "Displaying old cached data (> 5 days)"],
  [6, false, null],
  [null, true, null],
])("warns about a history that ended %s days ago (saved: %s): %s", (daysAgo, fromCache, warning) => {
  // Puts the newest point before an older one.
  expect(getOldDataWarning([createPoint(daysAgo), createPoint(daysAgo && daysAgo + 40)], fromCache, now * 1000)).toBe(
    warning,
  );
});

test("filters by months before the newest point and leaves out points without a time", () => {
  const data = [createPoint(700), createPoint(491), createPoint(489), createPoint(null), createPoint(400)];
  // The newest point is 400 days old, so 3 months of 30 days reach back to day 490: 489 stays and
  // 491 goes.
  expect(getPointsOfLastMonths(data, 3)).toEqual([data[2], data[4]]);
  expect(getPointsOfLastMonths(data, 0)).toEqual(data);
  // Without any time there is no newest point to count from, so nothing is filtered.
  expect(getPointsOfLastMonths([createPoint(null)], 3)).toHaveLength(1);
});

test("returns whole percentages, and zeros without any stats", () => {
  // Each third is 33.3 percent and rounds down, so the shares add up to 99 and not 100.
  expect(getStatPercentages({ ...createPoint(0), strength: 1, defense: 1, speed: 1, dexterity: null })).toEqual([
    33, 33, 33, 0,
  ]);
  expect(getStatPercentages(createPoint(0))).toEqual([0, 0, 0, 0]);
});
