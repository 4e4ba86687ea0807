/*
 * Checks the texts that are made from a time: clock times, distances in days and ages. The clock
 * is stopped at testTime, so the distances in the tables give the same texts on every run. Most
 * cases use game time, which is UTC, and so don't depend on the computer's time zone. Local days
 * need a time zone of their own and are tested in a separate process.
 */
import { execFileSync } from "node:child_process";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clock } from "../utils/clock.ts";
import { msToClampedDate } from "../utils/days.ts";
import { readTimestamp, TimeFormatter } from "./time_formatter.ts";

const secondMs = 1000;
const minuteMs = 60 * secondMs;
const hourMs = 60 * minuteMs;
const dayMs = 24 * hourMs;
/**
 * Months count from 0, so this is Thursday, 7 March 2024, 14:05 UTC.
 */
const testTime = Date.UTC(2024, 2, 7, 14, 5);

beforeEach(() => clock.stopAt(testTime));
afterEach(() => clock.reset());

test("formats a time in game time", () => {
  const formatter = new TimeFormatter(new Date(testTime), "h24", "zendraTime");
  expect(formatter.formatHour).toBe("14:05 ZCT");
  expect(formatter.formatDayWeek).toBe("on Thursday");
  expect(formatter.formatDayMonth).toBe("07 Mar");
  expect(formatter.formatMonthDay).toBe("Mar 07");
  expect(formatter.formatHourAndDayMonth).toBe("14:05 ZCT, 07 Mar");
  // Hours 0 and 12 both leave the remainder 0, which has to be shown as 12.
  const half = (hours: number) =>
    new TimeFormatter(new Date(Date.UTC(2024, 2, 7, hours)), "h12", "zendraTime").formatHour;
  expect([0, 11, 12, 23].map(half)).toEqual(["12:00 AM ZCT", "11:00 AM ZCT", "12:00 PM ZCT", "11:00 PM ZCT"]);
});

// Days are counted by date, not by 24 hours: 9 hours and 56 minutes after 14:05 is 00:01 and
// already "tomorrow". The third column is left out where the options change nothing.
test.each([
  [-3 * dayMs, "14:05 ZCT", "14:05 ZCT yesterday"],
  [-15 * hourMs, "23:05 ZCT", "23:05 ZCT yesterday"],
  [hourMs, "15:05 ZCT", "15:05 ZCT today"],
  [9 * hourMs + 56 * minuteMs, "00:01 ZCT tomorrow"],
  [2 * dayMs, "14:05 ZCT in 2 days"],
])("formats a time %i ms from now as %s", (distance, plain, full = plain) => {
  const formatter = new TimeFormatter(new Date(testTime + distance), "h24", "zendraTime");
  expect(formatter.formatHourWithDaysElapsed()).toBe(plain);
  expect(formatter.formatHourWithDaysElapsed({ includeToday: true, includeYesterday: true })).toBe(full);
});

test("formats a time that is too large for a date", () => {
  // The latest possible Date is 100,000,000 days after 1970. Less the roughly 19,800 days up to
  // testTime, that leaves eight digits.
  const formatter = new TimeFormatter(msToClampedDate(1e18), "h24", "localTime");
  expect(formatter.formatHourWithDaysElapsed()).toMatch(/^\d\d:\d\d LT in \d{8} days$/);
});

test("counts local days by the calendar, also on days with 23 or 25 hours", () => {
  // Returns code that prints the formatted time. It runs in a separate process, because the time zone of a running one
  // can't be changed.
  const createPrintScript = (today: string, time: string) => `
    clock.stopAt(new Date("${today}").getTime());
    console.log(new TimeFormatter(new Date("${time}"), "h12", "localTime").formatHourWithDaysElapsed());`;
  // Berlin's 31 March has 23 hours and its 27 October 25. The second case spans only 23 hours and
  // 40 minutes but two dates, so it is "in 2 days"; the third spans 24 hours and 40 minutes within
  // one date, so it gets no suffix.
  const scriptSource = `
    import { clock } from "./src/utils/clock.ts";
    import { TimeFormatter } from "./src/services/time_formatter.ts";
    ${createPrintScript("2024-03-31T00:30", "2024-04-01T00:10")}
    ${createPrintScript("2024-03-30T23:30", "2024-04-01T00:10")}
    ${createPrintScript("2024-10-27T00:10", "2024-10-27T23:50")}
    ${createPrintScript("2024-10-28T12:00", "2024-10-27T23:50")}`;
  // The imports in the script are resolved from the working directory, so the tests must be
  // started in the folder that contains src.
  const printedTexts = execFileSync(process.execPath, ["--input-type=module", "-e", scriptSource], {
    env: { ...process.env, TZ: "Europe/Berlin" },
    encoding: "utf8",
  });
  expect(printedTexts.trim().split("\n")).toEqual([
    "12:10 AM LT tomorrow",
    "12:10 AM LT in 2 days",
    "11:50 PM LT",
    "11:50 PM LT",
  ]);
});

// A time in the future has a negative age and also gives "seconds". Parts that are 0 are left out,
// as the minutes of "2 hours".
test.each([
  [-hourMs, "seconds"],
  [59 * secondMs, "seconds"],
  [90 * secondMs, "1 minute"],
  [2 * hourMs, "2 hours"],
  [26 * hourMs + minuteMs, "1 day, 2 hours, 1 minute"],
])("formats an age of %i ms as %s", (elapsed, text) => {
  expect(new TimeFormatter(new Date(testTime - elapsed), "h24", "localTime").formatTimeAgo).toBe(text);
});

// Each unit is rounded down: 13 days are 1 week, and 364 / 30 gives 12 months just before the
// first year. Future times count as less than a day and show the time of day.
test.each([
  [-dayMs, "14:05 ZCT"],
  [dayMs - minuteMs, "14:06 ZCT"],
  [dayMs, "1 day ago"],
  [6 * dayMs, "6 days ago"],
  [13 * dayMs, "1 week ago"],
  [29 * dayMs, "4 weeks ago"],
  [30 * dayMs, "1 month ago"],
  [364 * dayMs, "12 months ago"],
  [365 * dayMs, "1 year ago"],
  [800 * dayMs, "2 years ago"],
])("formats a timestamp that is %i ms old as %s", (age, text) => {
  expect(readTimestamp((testTime - age) / 1000)).toBe(text);
});
