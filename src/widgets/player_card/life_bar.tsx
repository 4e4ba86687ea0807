import { mdiExitRun, mdiExitToApp, mdiHandcuffs, mdiHospital } from "@mdi/js";
import type { ReactNode } from "react";
import { graceSeconds } from "../../providers/war/releases.ts";
import { two } from "../../utils/numbers.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { useOnClock } from "../common/use_now.ts";

interface Props {
  current: number | null | undefined;
  maximum: number | null | undefined;
  /** Unix seconds; 0: neither in hospital nor in jail. */
  release: number;
  isJailed?: boolean;
  isAway?: boolean;
  /** The game has told only where they are: who is free counts as okay. */
  isRough?: boolean;
  /** To their release, in a column of its own beside the bar. It takes the place of the word "Life". */
  alert?: ReactNode;
}

/** "2h 05m", "01m 01s", "59 sec"; empty: they are out. */
function releaseTime(seconds: number): string {
  if (seconds <= -graceSeconds) return "";
  const left = Math.max(1, seconds);
  if (left < 60) return `${two(left)} sec`;
  const minutes = two((left / 60) % 60);
  return left < 3600 ? `${minutes}m ${two(left % 60)}s` : `${Math.floor(left / 3600)}h ${minutes}m`;
}

const hospital = { color: "#E57373", icon: mdiHospital, tone: "k-red", label: "In hospital", out: mdiExitRun };
const jail = { color: "#A1887F", icon: mdiHandcuffs, tone: "k-brown", label: "In jail", out: mdiExitToApp };

/** How much life somebody has, or when hospital or jail let them go. */
export function LifeBar({ current, maximum, release, isJailed, isAway, isRough, alert }: Props) {
  const time = useOnClock((now) => (release > 0 ? releaseTime(release - Math.floor(now / 1000)) : ""));
  const isOut = release > 0 && time === "";
  const held = isJailed ? jail : hospital;
  const life = isRough ? "Okay" : (current ?? "?");
  const part = current && maximum ? current / maximum : 0;
  return (
    <span className="pc-life">
      {alert === undefined && <span className="k-quiet">Life</span>}
      <span className="pc-slot">
        {time !== "" && <Icon path={held.icon} size="s" className={held.tone} label={held.label} />}
        {isOut && <Icon path={held.out} size="s" className="k-green" label="Out" />}
      </span>
      <FillBar
        part={isOut || isRough ? 1 : part}
        color={time !== "" ? held.color : isAway ? "#64B5F6" : "#4CAF50"}
        label="Life"
      >
        {isOut ? "OUT" : time || life}
      </FillBar>
      {alert !== undefined && <span className="pc-slot">{time !== "" && alert}</span>}
    </span>
  );
}
