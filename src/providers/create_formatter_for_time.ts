import { the } from "../config/registry.ts";
import { TimeFormatter } from "../services/time_formatter.ts";
import { msToClampedDate } from "../utils/days.ts";

/**
 * Returns a formatter for one moment, which writes it in the user's time format and time zone. A number is in epoch
 * milliseconds.
 */
export function createFormatterForGivenTime(moment: number | Date): TimeFormatter {
  const { currentTimeFormat, currentTimeZone } = the("SettingsProvider");
  return new TimeFormatter(msToClampedDate(Number(moment)), currentTimeFormat, currentTimeZone);
}
