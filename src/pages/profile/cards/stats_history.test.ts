import { expect, test } from "vitest";
import { Datum } from "../../../models/profile/stats_chart_model.ts";
import { ageWarning, sharesOf, withinMonths } from "./stats_history.ts";

const day = 86_400;
const now = 1_700_000_000;
const point = (daysAgo: number | null) => ({
  ...Datum.empty(),
  timestamp: daysAgo === null ? null : now - Math.round(daysAgo * day),
});

test.each([
  [30.9, false, null],
  [31, false, "ZS sent data older than 1 month"],
  [5.9, true, null],
  [6, true, "Displaying old cached data (> 5 days)"],
  [6, false, null],
  [null, true, null],
])("a history that ended %s days ago (saved: %s) warns: %s", (daysAgo, fromCache, warning) => {
  // The newest point need not be the last.
  expect(ageWarning([point(daysAgo), point(daysAgo && daysAgo + 40)], fromCache, now * 1000)).toBe(warning);
});

test("a range counts back from the newest point and leaves out points without a time", () => {
  const data = [point(700), point(491), point(489), point(null), point(400)];
  expect(withinMonths(data, 3)).toEqual([data[2], data[4]]);
  expect(withinMonths(data, 0)).toEqual(data);
  expect(withinMonths([point(null)], 3)).toHaveLength(1);
});

test("shares are whole percents, also of nothing", () => {
  expect(sharesOf({ ...point(0), strength: 1, defense: 1, speed: 1, dexterity: null })).toEqual([33, 33, 33, 0]);
  expect(sharesOf(point(0))).toEqual([0, 0, 0, 0]);
});
