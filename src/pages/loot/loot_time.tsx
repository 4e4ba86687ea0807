import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { clock } from "../../utils/clock.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";

/** Formats a time as "14:05 LT". */
export function formatClockTime(moment: number): string {
  return createFormatterForGivenTime(moment).formatHour;
}

/** Formats the time until `moment` as "01:05:09" or "100:00:00"; never below zero. */
function formatCountdown(moment: number, now: number): string {
  const seconds = Math.max(0, Math.floor((moment - now) / 1000));
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60].map(padToTwoDigits).join(":");
}

const areCountdownsShown = () => the("SettingsProvider").lootTimerType === "timer";

/** Formats an event's time as "in 01:05:09" or "at 14:05 LT", depending on the user's setting. */
export const formatCountdownOrClockTime = (moment: number): string =>
  areCountdownsShown() ? `in ${formatCountdown(moment, clock.now())}` : `at ${formatClockTime(moment)}`;

/** Shows an event's time as a countdown or clock time. Only this small component renders every second. */
export const CountdownOrClockTime = observer(({ moment }: { moment: number }) => {
  const isCountdown = areCountdownsShown();
  const countdownText = useClockValue((now) => (isCountdown ? formatCountdown(moment, now) : ""));
  return (
    <>
      {isCountdown ? "in" : "at"} <b>{isCountdown ? countdownText : formatClockTime(moment)}</b>
    </>
  );
});
