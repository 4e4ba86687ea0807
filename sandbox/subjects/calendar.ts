/*
 * Answers two calendar routes: one gives the caller's own start time, the other the year's events
 * and competition. Dates are computed from the world's clock on each request, so the table needs
 * no yearly update.
 */
import { seededInteger } from "../seeded_random.ts";
import type { Subject } from "../subject.ts";
import { daySeconds } from "../times.ts";

/** Month, day, length in days, title, description, and whether the event starts at the same time for all players. */
const festivals = [
  [1, 12, 3, "Double Soup Days", "Every canteen fills the bowl twice.", true],
  [4, 1, 1, "Silly Hat Day", "Hats give happiness.", false],
  [6, 20, 2, "Harbour Regatta", "Races pay double.", true],
  [9, 5, 7, "Lantern Week", "The harbour glows, and so do the gyms.", false],
  [12, 20, 12, "Long Night", "Shops stay open.", true],
] as const;

export const calendarSubject: Subject = {
  v2Routes: [
    [
      /^\/user\/calendar$/,
      ({ caller }) => ({ calendar: { start_time: `${seededInteger(0, 23, "calendar", caller.id)}:15 ZCT` } }),
    ],
    [
      /^\/zendra\/calendar$/,
      ({ world }) => {
        // The year is taken in UTC to match `Date.UTC` below.
        const year = new Date(world.nowSeconds() * 1000).getUTCFullYear();
        const events = festivals.map(([month, date, days, title, description, isFixedStart]) => {
          // `Date.UTC` counts months from 0. Lantern Week, 9 and 5 in the table, starts on 5
          // September at midnight and, after 7 days, ends as 12 September begins.
          const start = Date.UTC(year, month - 1, date) / 1000;
          return { title, description, start, end: start + days * daySeconds, fixed_start_time: isFixedStart };
        });
        // Month 9 is October here.
        const start = Date.UTC(year, 9, 1) / 1000;
        const competition = {
          title: "Grand Scavenger Hunt",
          description: "Ten clues.",
          start,
          end: start + 14 * daySeconds,
          fixed_start_time: true,
        };
        return { calendar: { competitions: [competition], events } };
      },
    ],
  ],
};
