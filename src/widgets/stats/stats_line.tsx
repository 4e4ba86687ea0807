import "./stats.css";
import { mdiHistory, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { type Known, type Strength, strengthOf } from "../../providers/strength/strength.ts";
import type { PublicFigures } from "../../providers/strength/training.ts";
import { counted } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";
import { TrainingMarks } from "./training_marks.tsx";

const labels: Record<Strength["from"], string> = { spy: "", battleScore: "(FFS)", estimate: "(EST)", nowhere: "" };
const colorOf = ({ tone }: Pick<Strength, "tone">) => (tone ? `k-${tone}` : "");

interface Props {
  known: Known;
  /** What the card has asked of the game. */
  figures?: PublicFigures;
}

/** How strong somebody is, in a line of their card; its icon tells all that is known. */
export const StatsLine = observer(({ known, figures }: Props) => {
  const strength = strengthOf({ estimate: figures?.estimate, ...known });
  const { from, tone } = strength;
  const { playerId, playerName } = known;
  return (
    <span className="st-line k-t12">
      <StrengthText strength={strength} />
      {from !== "spy" && figures?.training && <TrainingMarks training={figures.training} short />}
      <StatsButton playerId={playerId} playerName={playerName ?? ""} figures={figures} tone={tone} />
    </span>
  );
});

export function StrengthText({ strength }: { strength: Strength }) {
  const { from, text, isPartial, oldSpyMonths } = strength;
  const color = colorOf(strength);
  if (from === "nowhere") return <i className="k-quiet">unk stats</i>;
  return (
    <>
      <span className={color}>
        {labels[from]}{" "}
        <span className="st-figure">
          {text}
          {isPartial && "?"}
        </span>
      </span>
      {oldSpyMonths !== null && <OldSpyMark months={oldSpyMonths} color={color} />}
    </>
  );
}

function OldSpyMark({ months, color }: { months: number; color: string }) {
  const label = `Spy is ${counted(months, "month")} old`;
  const tell = () => showToast({ text: `${label}, the battle score counts in its place`, seconds: 5 });
  return <IconButton small size="s" path={mdiHistory} label={label} className={color} onTap={tell} />;
}

/** Opens all that is known of how strong somebody is. */
export const StatsButton = ({ tone, ...player }: Pages["StatsDialog"] & Pick<Strength, "tone">) => (
  <IconButton
    small
    size="s"
    path={mdiInformationOutline}
    label={`What is known of ${player.playerName || "this player"}`}
    className={colorOf({ tone })}
    onTap={() => unawaited(the("Navigation").ask("StatsDialog", player), "stats")}
  />
);
