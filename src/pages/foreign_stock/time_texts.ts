import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { formatCount } from "../../utils/numbers.ts";

const hourMs = 3_600_000;

/** "14:05 LT" */
export const hourText = (ms: number): string => createTimeFormatter(ms).formatHour;

/** "14:05 LT on Mar 07" where that isn't within a day. */
export const hourAndDayText = (ms: number): string =>
  Math.floor((ms - clock.now()) / hourMs) > 24
    ? `${hourText(ms)} on ${createTimeFormatter(ms).formatMonthDay}`
    : hourText(ms);

/** "14:05 LT today" */
export const hourAndDaysText = (ms: number): string =>
  createTimeFormatter(ms).formatHourWithDaysElapsed({ includeToday: true });

const units = [
  [86_400_000, "day"],
  [hourMs, "hour"],
  [60_000, "minute"],
] as const;

/** "3 hours"; empty below a minute. */
export function ageText(ms: number): string {
  const [size, name] = units.find(([size]) => ms >= size) ?? [];
  return size ? formatCount(Math.floor(ms / size), name) : "";
}
/** The same in a sentence. */
export const agoText = (age: string): string => (age === "" ? "seconds ago" : `${age} ago`);
