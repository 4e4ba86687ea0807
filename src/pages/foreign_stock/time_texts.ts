import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { formatCount } from "../../utils/numbers.ts";

const hourMs = 3_600_000;

/** "14:05 LT" */
export const formatHour = (ms: number): string => createTimeFormatter(ms).formatHour;

/** "14:05 LT on Mar 07" where that isn't within a day. */
export const formatHourAndDate = (ms: number): string =>
  Math.floor((ms - clock.now()) / hourMs) > 24
    ? `${formatHour(ms)} on ${createTimeFormatter(ms).formatMonthDay}`
    : formatHour(ms);

/** "14:05 LT today" */
export const formatHourAndRelativeDay = (ms: number): string =>
  createTimeFormatter(ms).formatHourWithDaysElapsed({ includeToday: true });

const units = [
  [86_400_000, "day"],
  [hourMs, "hour"],
  [60_000, "minute"],
] as const;

/** "3 hours"; empty below a minute. */
export function formatAge(ms: number): string {
  const [size, name] = units.find(([size]) => ms >= size) ?? [];
  return size ? formatCount(Math.floor(ms / size), name) : "";
}
/** The same in a sentence. */
export const formatAgo = (age: string): string => (age === "" ? "seconds ago" : `${age} ago`);
