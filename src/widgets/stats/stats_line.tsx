import { showDialog } from "../../providers/navigation.ts";
import "./stats.css";
import { mdiHistory, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { Pages } from "../../config/pages.ts";
import { getPlayerStrength, type PlayerStrength, type PlayerWithEstimate } from "../../providers/strength/strength.ts";
import type { ProfileSummary } from "../../providers/strength/training.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { IconButton } from "../common/icon_button.tsx";
import { AbbreviatedTrainingComparison } from "./training_comparison_line.tsx";

const strengthSourceLabels: Record<PlayerStrength["source"], string> = {
  spy: "",
  battleScore: "(FFS)",
  estimate: "(EST)",
  nowhere: "",
};
const getColorClass = ({ tone }: Pick<PlayerStrength, "tone">) => (tone ? `k-${tone} k-keeps-color` : "");

interface Props {
  player: PlayerWithEstimate;
  /** Summary of the player's public profile, if the card has loaded it from the game. */
  profileSummary?: ProfileSummary;
}

/** Shows a player's strength in one line of their card, with a button that opens the `StatsDialog`. */
export const StatsLine = observer(({ player, profileSummary }: Props) => {
  const strength = getPlayerStrength({ estimate: profileSummary?.estimate, ...player });
  const { source, tone } = strength;
  const { playerId, playerName } = player;
  return (
    <span className="st-line k-t12">
      <OverallStrengthText strength={strength} />
      {source !== "spy" && profileSummary?.trainingComparison && (
        <AbbreviatedTrainingComparison training={profileSummary.trainingComparison} isShort />
      )}
      <StatsDialogButton
        playerId={playerId}
        playerName={playerName ?? ""}
        profileSummary={profileSummary}
        tone={tone}
      />
    </span>
  );
});

export function OverallStrengthText({ strength }: { strength: PlayerStrength }) {
  const { source, displayText, isPartial, ignoredSpyAgeMonths: oldSpyMonths } = strength;
  const color = getColorClass(strength);
  if (source === "nowhere") return <i className="k-quiet">unk stats</i>;
  return (
    <>
      <span className={color}>
        {strengthSourceLabels[source]}{" "}
        <span className="st-figure">
          {displayText}
          {isPartial && "?"}
        </span>
      </span>
      {oldSpyMonths !== null && <SpyTooOldInfoButton months={oldSpyMonths} color={color} />}
    </>
  );
}

/** Tells that there is a spy report, which is so old that the battle score is shown in its place. */
function SpyTooOldInfoButton({ months, color }: { months: number; color: string }) {
  const label = `Spy is ${formatCountWithUnit(months, "month")} old`;
  const showOldSpyToast = () => showToast({ text: `${label}, the battle score counts in its place`, seconds: 5 });
  return <IconButton isSmall iconSize="s" icon={mdiHistory} label={label} className={color} onTap={showOldSpyToast} />;
}

/** Button that opens the `StatsDialog`, which shows everything known about a player's strength. */
export const StatsDialogButton = ({ tone, ...player }: Pages["StatsDialog"] & Pick<PlayerStrength, "tone">) => (
  <IconButton
    isSmall
    iconSize="s"
    icon={mdiInformationOutline}
    label={`What is known of ${player.playerName || "this player"}`}
    className={getColorClass({ tone })}
    onTap={() => showDialog("StatsDialog", player)}
  />
);
