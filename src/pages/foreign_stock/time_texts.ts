import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { clock } from "../../utils/clock.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";

const hourMs = 3_600_000;

/** Formats a time as "14:05 LT". */
export const formatClockTime = (ms: number): string => createFormatterForGivenTime(ms).formatHour;

/** Formats a time as "14:05 LT", or "14:05 LT on Mar 07" if it is more than a day ahead. */
export const formatTimeWithDateIfFar = (ms: number): string =>
  Math.floor((ms - clock.now()) / hourMs) > 24
    ? `${formatClockTime(ms)} on ${createFormatterForGivenTime(ms).formatMonthDay}`
    : formatClockTime(ms);

/** Formats a time with its day, e.g. "14:05 LT today". */
export const formatClockTimeAndRelativeDay = (ms: number): string =>
  createFormatterForGivenTime(ms).formatHourWithDaysElapsed({ includeToday: true });

const ageUnits = [
  [86_400_000, "day"],
  [hourMs, "hour"],
  [60_000, "minute"],
] as const;

/** Formats a duration in its largest unit, e.g. "3 hours". Returns "" below a minute. */
export function formatAgeUnlessUnderMinute(ms: number): string {
  const [size, name] = ageUnits.find(([size]) => ms >= size) ?? [];
  return size ? formatCountWithUnit(Math.floor(ms / size), name) : "";
}
/** Appends "ago" to the result of `formatAgeUnlessUnderMinute`, e.g. "3 hours ago". Returns "seconds ago" for "". */
export const appendAgo = (age: string): string => (age === "" ? "seconds ago" : `${age} ago`);
