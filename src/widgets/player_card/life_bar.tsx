import { mdiExitRun, mdiExitToApp, mdiHandcuffs, mdiHospital } from "@mdi/js";
import type { ReactNode } from "react";
import { releaseDelaySeconds } from "../../providers/war/release_reminders.ts";
import { twoDigits } from "../../utils/numbers.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { useClockValue } from "../common/use_clock_value.ts";

interface Props {
  current: number | null | undefined;
  maximum: number | null | undefined;
  /** When the player is released from hospital or jail, in Unix seconds. 0: they are in neither. */
  releaseAt: number;
  isJailed?: boolean;
  isAbroad?: boolean;
  /** Whether only the player's status is known, not their life. The bar of a free player then says "Okay". */
  hasOnlyStatus?: boolean;
  /** Button for an alert at the player's release, shown right of the bar. Replaces the word "Life". */
  alertButton?: ReactNode;
}

/** Returns the time until the release as "2h 05m", "01m 01s" or "59 sec", or an empty string after it. */
function formatReleaseTime(seconds: number): string {
  if (seconds <= -releaseDelaySeconds) return "";
  const left = Math.max(1, seconds);
  if (left < 60) return `${twoDigits(left)} sec`;
  const minutes = twoDigits((left / 60) % 60);
  return left < 3600 ? `${minutes}m ${twoDigits(left % 60)}s` : `${Math.floor(left / 3600)}h ${minutes}m`;
}

const hospital = { color: "#E57373", icon: mdiHospital, tone: "k-red", label: "In hospital", out: mdiExitRun };
const jail = { color: "#A1887F", icon: mdiHandcuffs, tone: "k-brown", label: "In jail", out: mdiExitToApp };

/** Shows a player's life, or the time until their release from hospital or jail. */
export function LifeBar({ current, maximum, releaseAt, isJailed, isAbroad, hasOnlyStatus, alertButton }: Props) {
  const time = useClockValue((now) => (releaseAt > 0 ? formatReleaseTime(releaseAt - Math.floor(now / 1000)) : ""));
  const isOut = releaseAt > 0 && time === "";
  const confinement = isJailed ? jail : hospital;
  const life = hasOnlyStatus ? "Okay" : (current ?? "?");
  const part = current && maximum ? current / maximum : 0;
  return (
    <span className="pc-life">
      {alertButton === undefined && <span className="k-quiet">Life</span>}
      <span className="pc-slot">
        {time !== "" && (
          <Icon path={confinement.icon} size="s" className={confinement.tone} label={confinement.label} />
        )}
        {isOut && <Icon path={confinement.out} size="s" className="k-green" label="Out" />}
      </span>
      <FillBar
        fraction={isOut || hasOnlyStatus ? 1 : part}
        color={time !== "" ? confinement.color : isAbroad ? "#64B5F6" : "#4CAF50"}
        label="Life"
      >
        {isOut ? "OUT" : time || life}
      </FillBar>
      {alertButton !== undefined && <span className="pc-slot">{time !== "" && alertButton}</span>}
    </span>
  );
}
