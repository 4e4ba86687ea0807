import { mdiExitRun, mdiHospital } from "@mdi/js";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { useOnClock } from "../common/use_now.ts";

interface Props {
  current: number | null | undefined;
  maximum: number | null | undefined;
  /** Unix seconds; 0: not in hospital. */
  release: number;
}

/** The game takes a moment to let somebody go. */
const graceSeconds = 5;
const two = (value: number) => String(Math.floor(value)).padStart(2, "0");

/** "2h 05m", "01m 01s", "59 sec"; empty: they are out. */
export function hospitalTime(seconds: number): string {
  if (seconds <= -graceSeconds) return "";
  const left = Math.max(1, seconds);
  if (left < 60) return `${two(left)} sec`;
  const minutes = two((left / 60) % 60);
  return left < 3600 ? `${minutes}m ${two(left % 60)}s` : `${Math.floor(left / 3600)}h ${minutes}m`;
}

/** How much life somebody has, or when the hospital lets them go. */
export function LifeBar({ current, maximum, release }: Props) {
  const time = useOnClock((now) => (release > 0 ? hospitalTime(release - Math.floor(now / 1000)) : ""));
  const isOut = release > 0 && time === "";
  const part = current && maximum ? current / maximum : 0;
  return (
    <span className="pc-life">
      <span className="k-quiet">Life</span>
      <span className="pc-slot">
        {time !== "" && <Icon path={mdiHospital} size="s" className="k-red" label="In hospital" />}
        {isOut && <Icon path={mdiExitRun} size="s" className="k-green" label="Out of hospital" />}
      </span>
      <FillBar part={isOut ? 1 : part} color={time === "" ? "#4CAF50" : "#E57373"} label="Life">
        {isOut ? "OUT" : time || (current ?? "?")}
      </FillBar>
    </span>
  );
}
