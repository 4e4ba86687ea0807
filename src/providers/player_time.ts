import { the } from "../config/registry.ts";
import { TimeFormatter } from "../services/time_formatter.ts";
import { dateAt } from "../utils/days.ts";

/** A moment's texts as the player reads clocks. A number counts milliseconds since the epoch. */
export function playerTime(moment: number | Date): TimeFormatter {
  const { currentTimeFormat, currentTimeZone } = the("SettingsProvider");
  return new TimeFormatter(dateAt(Number(moment)), currentTimeFormat, currentTimeZone);
}
