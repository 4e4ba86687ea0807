/*
 * Turns a player's activity pattern into a small coloured button. The outer component fetches the
 * pattern and renders nothing without data. The inner one rates the current moment against the
 * clock and passes the same pattern on to the dialog, which therefore needs no request of its own.
 */
import { mdiChartBar, mdiFire } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import type { FFScouterActivityPattern } from "../../providers/ffscouter/activity_pattern.ts";
import { showDialog } from "../../providers/navigation.ts";
import { ColoredLabel } from "../common/badge.tsx";
import { Icon } from "../common/icon.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { useFFScouterPlayerOrFactionData } from "./use_ffscouter_data.ts";

interface Props {
  playerId: number;
  name?: string;
  /** Whether the player is stronger than the user. */
  isStronger?: boolean;
}

/**
 * Badge that shows how likely a player is online now, judging by their usual day. A tap shows the whole day. Hidden
 * while this is unknown.
 */
export const FFScouterActivityBadge = observer(({ playerId, name, isStronger = false }: Props) => {
  const { data: pattern } = useFFScouterPlayerOrFactionData(
    find("FFScouterActivityController")?.playerActivityCache,
    playerId,
  );
  // The badge is a component of its own because its clock hook needs a pattern, and a hook can't
  // be called behind a condition.
  return pattern?.hasData ? <OnlineLikelihoodBadge pattern={pattern} name={name} isStronger={isStronger} /> : null;
});

/**
 * The colours rate the risk of meeting the player: red for probably online, green for probably
 * away.
 */
const colorAndTextByOnlineLikelihood = {
  usually: { tone: "red", text: "Usually online at this hour" },
  sometimes: { tone: "orange", text: "Sometimes online at this hour" },
  rarely: { tone: "green", text: "Rarely online at this hour" },
} as const;

function OnlineLikelihoodBadge({
  pattern,
  name,
  isStronger,
}: {
  pattern: FFScouterActivityPattern;
  name?: string;
  isStronger: boolean;
}) {
  // Both limits belong to the higher level: 0.6 gives "usually", 0.3 to just below 0.6 gives
  // "sometimes", and 0.29 gives "rarely". The level must be a key of the table above.
  const activityLevel = useClockValue(() => {
    const onlineProbability = pattern.valueAt();
    return onlineProbability >= 0.6 ? "usually" : onlineProbability >= 0.3 ? "sometimes" : "rarely";
  });
  const { tone, text } = colorAndTextByOnlineLikelihood[activityLevel];
  const openActivityDialog = () => showDialog("FFScouterActivityDialog", { pattern, playerName: name });
  return (
    <button type="button" className="k-tap k-hit" aria-label={text} title={text} onClick={openActivityDialog}>
      <ColoredLabel tone={tone}>
        <Icon path={isStronger && activityLevel === "usually" ? mdiFire : mdiChartBar} />
      </ColoredLabel>
    </button>
  );
}
