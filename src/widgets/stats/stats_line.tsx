import { counted } from "../../utils/numbers.ts";
import "./stats.css";
import { mdiHistory, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { type Known, type Strength, strengthOf } from "../../providers/strength/strength.ts";
import type { PublicFigures } from "../../providers/strength/training.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { TrainingMarks } from "./training_marks.tsx";

const labels: Record<Strength["from"], string> = { spy: "", battleScore: "(FFS)", estimate: "(EST)", nowhere: "" };

interface Props {
  known: Known;
  /** What the card has asked of the game. */
  figures?: PublicFigures;
}

/** How strong somebody is, in a line of their card; its icon tells all that is known. */
export const StatsLine = observer(({ known, figures }: Props) => {
  const { from, text, tone, isPartial, oldSpyMonths } = strengthOf({ estimate: figures?.estimate, ...known });
  const color = tone ? `k-${tone}` : "";
  const { playerId, playerName } = known;
  const open = () =>
    unawaited(the("Navigation").ask("StatsDialog", { playerId, playerName: playerName ?? "", figures }), "stats");
  return (
    <span className="st-line k-t12">
      {from === "nowhere" ? (
        <i className="k-quiet">unk stats</i>
      ) : (
        <span className={color}>
          {labels[from]} {text}
          {isPartial && "?"}
        </span>
      )}
      {from !== "spy" && from !== "nowhere" && figures?.training && <TrainingMarks training={figures.training} short />}
      {oldSpyMonths !== null && (
        <span title={`Spy is ${counted(oldSpyMonths, "month")} old`}>
          <Icon path={mdiHistory} size="s" className={color} />
        </span>
      )}
      <IconButton small size="s" path={mdiInformationOutline} label="What is known" className={color} onTap={open} />
    </span>
  );
});
