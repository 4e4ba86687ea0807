import { execFileSync } from "node:child_process";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clock } from "../utils/clock.ts";
import { dateAt } from "../utils/days.ts";
import { readTimestamp, TimeFormatter } from "./time_formatter.ts";

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const day = 24 * hour;
const now = Date.UTC(2024, 2, 7, 14, 5);

beforeEach(() => clock.stopAt(now));
afterEach(() => clock.reset());

test("formats a time in game time", () => {
  const time = new TimeFormatter(new Date(now), "h24", "zendraTime");
  expect(time.formatHour).toBe("14:05 ZCT");
  expect(time.formatDayWeek).toBe("on Thursday");
  expect(time.formatDayMonth).toBe("07 Mar");
  expect(time.formatMonthDay).toBe("Mar 07");
  expect(time.formatHourAndDayMonth).toBe("14:05 ZCT, 07 Mar");
  const half = (hours: number) =>
    new TimeFormatter(new Date(Date.UTC(2024, 2, 7, hours)), "h12", "zendraTime").formatHour;
  expect([0, 11, 12, 23].map(half)).toEqual(["12:00 AM ZCT", "11:00 AM ZCT", "12:00 PM ZCT", "11:00 PM ZCT"]);
});

test.each([
  [-3 * day, "14:05 ZCT", "14:05 ZCT yesterday"],
  [-15 * hour, "23:05 ZCT", "23:05 ZCT yesterday"],
  [hour, "15:05 ZCT", "15:05 ZCT today"],
  [9 * hour + 56 * minute, "00:01 ZCT tomorrow"],
  [2 * day, "14:05 ZCT in 2 days"],
])("formats a time %i ms from now as %s", (distance, plain, full = plain) => {
  const time = new TimeFormatter(new Date(now + distance), "h24", "zendraTime");
  expect(time.formatHourWithDaysElapsed()).toBe(plain);
  expect(time.formatHourWithDaysElapsed({ includeToday: true, includeYesterday: true })).toBe(full);
});

test("formats a time that is too large for a date", () => {
  const time = new TimeFormatter(dateAt(1e18), "h24", "localTime");
  expect(time.formatHourWithDaysElapsed()).toMatch(/^\d\d:\d\d LT in \d{8} days$/);
});

test("counts local days by the calendar, also on days with 23 or 25 hours", () => {
  // A separate process is needed, because the time zone of a running one can't be changed.
  const texts = (today: string, time: string) => `
    clock.stopAt(new Date("${today}").getTime());
    console.log(new TimeFormatter(new Date("${time}"), "h12", "localTime").formatHourWithDaysElapsed());`;
  const code = `
    import { clock } from "./src/utils/clock.ts";
    import { TimeFormatter } from "./src/services/time_formatter.ts";
    ${texts("2024-03-31T00:30", "2024-04-01T00:10")}
    ${texts("2024-03-30T23:30", "2024-04-01T00:10")}
    ${texts("2024-10-27T00:10", "2024-10-27T23:50")}
    ${texts("2024-10-28T12:00", "2024-10-27T23:50")}`;
  const printed = execFileSync(process.execPath, ["--input-type=module", "-e", code], {
    env: { ...process.env, TZ: "Europe/Berlin" },
    encoding: "utf8",
  });
  expect(printed.trim().split("\n")).toEqual([
    "12:10 AM LT tomorrow",
    "12:10 AM LT in 2 days",
    "11:50 PM LT",
    "11:50 PM LT",
  ]);
});

test.each([
  [-hour, "seconds"],
  [59 * second, "seconds"],
  [90 * second, "1 minute"],
  [2 * hour, "2 hours"],
  [26 * hour + minute, "1 day, 2 hours, 1 minute"],
])("formats an age of %i ms as %s", (elapsed, text) => {
  expect(new TimeFormatter(new Date(now - elapsed), "h24", "localTime").formatTimeAgo).toBe(text);
});

test.each([
  [-day, "14:05 ZCT"],
  [day - minute, "14:06 ZCT"],
  [day, "1 day ago"],
  [6 * day, "6 days ago"],
  [13 * day, "1 week ago"],
  [29 * day, "4 weeks ago"],
  [30 * day, "1 month ago"],
  [364 * day, "12 months ago"],
  [365 * day, "1 year ago"],
  [800 * day, "2 years ago"],
])("formats a timestamp that is %i ms old as %s", (age, text) => {
  expect(readTimestamp((now - age) / 1000)).toBe(text);
});
