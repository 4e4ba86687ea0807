import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { twoDigits } from "../../utils/numbers.ts";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";

/** "14:05 LT" */
export function clockTimeOf(moment: number): string {
  return createTimeFormatter(moment).formatHour;
}

/** "01:05:09", "100:00:00"; never below zero. */
function countdownTo(moment: number, now: number): string {
  const seconds = Math.max(0, Math.floor((moment - now) / 1000));
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60].map(twoDigits).join(":");
}

const showsCountdowns = () => the("SettingsProvider").lootTimerType === "timer";

/** "in 01:05:09" or "at 14:05 LT", as the player likes it. */
export const whenText = (moment: number): string =>
  showsCountdowns() ? `in ${countdownTo(moment, clock.now())}` : `at ${clockTimeOf(moment)}`;

/** The same, and all that a second draws anew. */
export const When = observer(({ moment }: { moment: number }) => {
  const counts = showsCountdowns();
  const left = useClockValue((now) => (counts ? countdownTo(moment, now) : ""));
  return (
    <>
      {counts ? "in" : "at"} <b>{counts ? left : clockTimeOf(moment)}</b>
    </>
  );
});
