import type { TimeFormatSetting, TimeZoneSetting } from "../models/clock_settings.ts";
import { clock } from "../utils/clock.ts";
import { formatCountWithUnit, padToTwoDigits } from "../utils/numbers.ts";

const dayMs = 86_400_000;
const weekdays = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
const months = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** Splits a time into calendar and clock values in the user's time zone. Game time is UTC. */
export function getTimeParts(time: Date, zone: TimeZoneSetting) {
  const utc = zone === "zendraTime";
  return {
    hours: utc ? time.getUTCHours() : time.getHours(),
    minutes: utc ? time.getUTCMinutes() : time.getMinutes(),
    seconds: utc ? time.getUTCSeconds() : time.getSeconds(),
    day: utc ? time.getUTCDate() : time.getDate(),
    weekday: weekdays[utc ? time.getUTCDay() : time.getDay()]!,
    month: months[utc ? time.getUTCMonth() : time.getMonth()]!,
    /** Days since 1970 by the calendar. The difference of two values is correct even if a day has 23 or 25 hours. */
    calendarDay: utc
      ? Math.floor(time.getTime() / dayMs)
      : Date.UTC(time.getFullYear(), time.getMonth(), time.getDate()) / dayMs,
  };
}

/** Formats a time of day: "14:05" or "02:05 PM", with seconds "14:05:09" or "02:05:09 PM". */
export function formatClockTime(
  { hours, minutes, seconds }: { hours: number; minutes: number; seconds: number },
  format: TimeFormatSetting,
  withSeconds = false,
): string {
  const minutesText = `${padToTwoDigits(minutes)}${withSeconds ? `:${padToTwoDigits(seconds)}` : ""}`;
  return format === "h24"
    ? `${padToTwoDigits(hours)}:${minutesText}`
    : `${padToTwoDigits(hours % 12 || 12)}:${minutesText} ${hours < 12 ? "AM" : "PM"}`;
}

/** Formats a time in the user's clock format and time zone. */
export class TimeFormatter {
  private readonly _time: Date;
  private readonly _clockFormat: TimeFormatSetting;
  private readonly _zone: TimeZoneSetting;

  constructor(time: Date, format: TimeFormatSetting, zone: TimeZoneSetting) {
    this._time = time;
    this._clockFormat = format;
    this._zone = zone;
  }

  private get _timeParts() {
    return getTimeParts(this._time, this._zone);
  }

  /** Time of day with its zone: "14:05 ZCT". */
  get formatHour(): string {
    return `${formatClockTime(this._timeParts, this._clockFormat)} ${this._zone === "zendraTime" ? "ZCT" : "LT"}`;
  }

  /**
   * Returns the time of day and the day: "14:05 ZCT tomorrow" or "14:05 ZCT in 3 days". The options add "today", and
   * "yesterday" for all past days.
   */
  formatHourWithDaysElapsed({ includeToday = false, includeYesterday = false } = {}): string {
    const days = this._timeParts.calendarDay - getTimeParts(clock.date(), this._zone).calendarDay;
    if (days === 0) return `${this.formatHour}${includeToday ? " today" : ""}`;
    if (days === 1) return `${this.formatHour} tomorrow`;
    if (days < 0) return `${this.formatHour}${includeYesterday ? " yesterday" : ""}`;
    return `${this.formatHour} in ${days} days`;
  }

  /** Day of the week: "on Monday". */
  get formatDayWeek(): string {
    return `on ${this._timeParts.weekday}`;
  }
  /** Day and month: "07 Mar". */
  get formatDayMonth(): string {
    return `${padToTwoDigits(this._timeParts.day)} ${this._timeParts.month}`;
  }
  /** Month and day: "Mar 07". */
  get formatMonthDay(): string {
    return `${this._timeParts.month} ${padToTwoDigits(this._timeParts.day)}`;
  }
  /** Time of day and date: "14:05 ZCT, 07 Mar". */
  get formatHourAndDayMonth(): string {
    return `${this.formatHour}, ${this.formatDayMonth}`;
  }

  /** Age of the time: "1 day, 2 hours, 1 minute", or "seconds" if less than a minute. */
  get formatTimeAgo(): string {
    const minutes = Math.floor((clock.now() - this._time.getTime()) / 60_000);
    if (minutes < 1) return "seconds";
    const ageParts: [number, string][] = [
      [Math.floor(minutes / 1440), "day"],
      [Math.floor(minutes / 60) % 24, "hour"],
      [minutes % 60, "minute"],
    ];
    return ageParts
      .filter(([number]) => number > 0)
      .map(([number, unit]) => formatCountWithUnit(number, unit))
      .join(", ");
  }
}

/** Formats epoch seconds as an age: "3 days ago". Times within the last day are shown as a time of day in game time. */
export function readTimestamp(seconds: number): string {
  const days = Math.floor((clock.now() - seconds * 1000) / dayMs);
  if (days < 1) return `${formatClockTime(getTimeParts(new Date(seconds * 1000), "zendraTime"), "h24")} ZCT`;
  if (days < 7) return `${formatCountWithUnit(days, "day")} ago`;
  if (days < 30) return `${formatCountWithUnit(Math.floor(days / 7), "week")} ago`;
  if (days < 365) return `${formatCountWithUnit(Math.floor(days / 30), "month")} ago`;
  return `${formatCountWithUnit(Math.floor(days / 365), "year")} ago`;
}
