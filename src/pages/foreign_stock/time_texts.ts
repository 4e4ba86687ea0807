import { playerTime } from "../../providers/player_time.ts";
import { clock } from "../../utils/clock.ts";

const hourMs = 3_600_000;
const textOf = (ms: number) => {
  return playerTime(ms);
};

/** "14:05 LT" */
export const hourText = (ms: number): string => textOf(ms).formatHour;

/** "14:05 LT on Mar 07" where that isn't within a day. */
export const hourAndDayText = (ms: number): string =>
  Math.floor((ms - clock.now()) / hourMs) > 24 ? `${hourText(ms)} on ${textOf(ms).formatMonthDay}` : hourText(ms);

/** "14:05 LT today" */
export const hourAndDaysText = (ms: number): string => textOf(ms).formatHourWithDaysElapsed({ includeToday: true });

const units = [
  [86_400_000, "day"],
  [hourMs, "hour"],
  [60_000, "minute"],
] as const;

/** "3 hours"; empty below a minute. */
export function ageText(ms: number): string {
  const [size, name] = units.find(([size]) => ms >= size) ?? [];
  if (!size) return "";
  const count = Math.floor(ms / size);
  return `${count} ${name}${count === 1 ? "" : "s"}`;
}
