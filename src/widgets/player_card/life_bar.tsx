import { mdiExitRun, mdiExitToApp, mdiHandcuffs, mdiHospital } from "@mdi/js";
import type { ReactNode } from "react";
import { actualReleaseDelaySeconds } from "../../providers/war/release_reminders.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { useClockValue } from "../common/use_clock_value.ts";

interface Props {
  currentLife: number | null | undefined;
  maximumLife: number | null | undefined;
  /** When the player is released from hospital or jail, in Unix seconds. 0: they are in neither. */
  releaseEpochSeconds: number;
  isJailed?: boolean;
  isAbroad?: boolean;
  /** Whether only the player's status is known, not their life. The bar of a free player then says "Okay". */
  isOnlyStatusKnown?: boolean;
  /** Button for a reminder of the player's release, shown right of the bar. Replaces the word "Life". */
  releaseReminderButton?: ReactNode;
}

/** Returns the time until the release as "2h 05m", "01m 01s" or "59 sec", or an empty string after it. */
function formatTimeUntilRelease(seconds: number): string {
  if (seconds <= -actualReleaseDelaySeconds) return "";
  const secondsLeft = Math.max(1, seconds);
  if (secondsLeft < 60) return `${padToTwoDigits(secondsLeft)} sec`;
  const minutes = padToTwoDigits((secondsLeft / 60) % 60);
  return secondsLeft < 3600
    ? `${minutes}m ${padToTwoDigits(secondsLeft % 60)}s`
    : `${Math.floor(secondsLeft / 3600)}h ${minutes}m`;
}

const hospitalAppearance = {
  color: "#E57373",
  icon: mdiHospital,
  tone: "k-red",
  label: "In hospital",
  releasedIcon: mdiExitRun,
};
const jailAppearance = {
  color: "#A1887F",
  icon: mdiHandcuffs,
  tone: "k-brown",
  label: "In jail",
  releasedIcon: mdiExitToApp,
};

/** Shows a player's life, or the time until their release from hospital or jail. */
export function LifeOrReleaseTimeBar({
  currentLife,
  maximumLife,
  releaseEpochSeconds,
  isJailed,
  isAbroad,
  isOnlyStatusKnown,
  releaseReminderButton,
}: Props) {
  const releaseText = useClockValue((now) =>
    releaseEpochSeconds > 0 ? formatTimeUntilRelease(releaseEpochSeconds - Math.floor(now / 1000)) : "",
  );
  const isReleased = releaseEpochSeconds > 0 && releaseText === "";
  const confinement = isJailed ? jailAppearance : hospitalAppearance;
  const lifeText = isOnlyStatusKnown ? "Okay" : (currentLife ?? "?");
  const lifeFraction = currentLife && maximumLife ? currentLife / maximumLife : 0;
  return (
    <span className="pc-life">
      {releaseReminderButton === undefined && <span className="k-quiet">Life</span>}
      <span className="pc-slot">
        {releaseText !== "" && (
          <Icon path={confinement.icon} size="s" className={confinement.tone} accessibleName={confinement.label} />
        )}
        {isReleased && <Icon path={confinement.releasedIcon} size="s" className="k-green" accessibleName="Out" />}
      </span>
      <FillBar
        fraction={isReleased || isOnlyStatusKnown ? 1 : lifeFraction}
        color={releaseText !== "" ? confinement.color : isAbroad ? "#64B5F6" : "#4CAF50"}
        accessibleName="Life"
      >
        {isReleased ? "OUT" : releaseText || lifeText}
      </FillBar>
      {releaseReminderButton !== undefined && (
        <span className="pc-slot">{releaseText !== "" && releaseReminderButton}</span>
      )}
    </span>
  );
}
