import type { CSSProperties } from "react";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { useClockValue } from "../common/use_clock_value.ts";
import "./ffscouter.css";

const useCurrentGameHour = () => useClockValue((now) => new Date(now).getUTCHours());

interface HourlyActivityProps {
  /** Activity in each of the 24 hours of the game's day, from 0 to 1. */
  activityByHourOfDay: readonly number[];
}

/** Bar chart of somebody's usual activity, with a bar for each hour. */
export function HourlyActivityBars({ activityByHourOfDay }: HourlyActivityProps) {
  const currentHour = useCurrentGameHour();
  return (
    <div aria-hidden="true">
      <div className="k-hours k-hours-bars">
        {activityByHourOfDay.map((value, hour) => {
          const barHeightPx = Math.max(2, Math.min(1, Math.max(0, value)) * 56);
          const style = { "--high": `${barHeightPx}px`, "--much": hour === currentHour ? 1 : 0.35 };
          return <i key={padToTwoDigits(hour)} style={style as CSSProperties} />;
        })}
      </div>
      <p className="k-hours-below">
        <span>00</span>
        <span>12</span>
        <span>23</span>
      </p>
    </div>
  );
}

/**
 * Row with a field for each hour of the day. The more active somebody usually is in an hour, the stronger its colour.
 */
export function HourlyActivityColorStrip({ activityByHourOfDay }: HourlyActivityProps) {
  const currentHour = useCurrentGameHour();
  const [minActivity, maxActivity] = [Math.min(...activityByHourOfDay), Math.max(...activityByHourOfDay)];
  return (
    <div>
      <div className="k-hours k-hours-heat">
        {activityByHourOfDay.map((value, hour) => {
          const relativeActivity = maxActivity > minActivity ? (value - minActivity) / (maxActivity - minActivity) : 0;
          const style = { "--much": 0.08 + 0.92 * relativeActivity ** 1.5 } as CSSProperties;
          const text = `${padToTwoDigits(hour)}:00 ZCT: ${Math.round(value * 100)}% active`;
          return (
            <i
              key={padToTwoDigits(hour)}
              className={hour === currentHour ? "k-current" : undefined}
              style={style}
              title={text}
            />
          );
        })}
      </div>
      <p className="k-hours-below">
        <span>00</span>
        <span>06</span>
        <span>12</span>
        <span>18</span>
        <span>23 ZCT</span>
      </p>
    </div>
  );
}
