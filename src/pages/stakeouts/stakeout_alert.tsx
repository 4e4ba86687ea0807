/*
 * Builds the toast that reports met conditions for one stakeout. The same lines appear twice:
 * joined as plain text for the toast, and as paragraphs with icons in the element shown in its
 * place. From the element the user can open the player's profile, close the toast by button or
 * swipe, or silence stakeouts through the controller.
 */
import "./stakeouts.css";
import { mdiAccount, mdiClose, mdiTimerOffOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import type { StakeoutKind } from "../../providers/stakeouts/stakeout_kinds.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { useSwipeAway } from "../../widgets/common/use_swipe_away.ts";
import { conditionAppearances } from "./condition_appearances.ts";

interface StakeoutAlertProps {
  stakeout: Stakeout;
  metConditions: readonly StakeoutKind[];
}

/** Shows the conditions that a watched player has just met, in a toast above the whole app and the in-app browser. */
export function showStakeoutAlertToast(props: StakeoutAlertProps) {
  // The element is created before showToast returns, so onClose wraps closeToast in a function.
  // Passing closeToast directly would read the constant before it has a value and throw.
  const closeToast = showToast({
    text: props.metConditions.map((kind) => formatConditionLine(props.stakeout, kind)).join("\n"),
    seconds: 6,
    isAtTop: true,
    elementInsteadOfText: <StakeoutAlert {...props} onClose={() => closeToast()} />,
  });
}

/**
 * Joins the name and the kind's own wording with a space; used for both the plain text and the
 * visible paragraphs, which keeps them identical.
 */
const formatConditionLine = (stakeout: Stakeout, kind: StakeoutKind) =>
  `${stakeout.name} ${kind.getAlertTextAfterName(stakeout)}`;

function StakeoutAlert({ stakeout, metConditions, onClose }: StakeoutAlertProps & { onClose(): void }) {
  // The destination is a path within the game, e.g. profiles.php?XID=7 for id 7. "chainShort"
  // selects the browser preference of chaining lists. The toast isn't closed here.
  const openProfile = () => {
    const { notificationAndLinkRouter } = the("DrawerPageState");
    const profile = { game: `profiles.php?XID=${stakeout.id}` };
    unawaited(notificationAndLinkRouter.openDestination(profile, "chainShort"), "stakeout");
  };
  return (
    <div className="st-alert" role="alert" {...useSwipeAway(onClose)}>
      {metConditions.map((kind) => (
        <p key={kind.id}>
          <Icon path={conditionAppearances[kind.id].icon} className={conditionAppearances[kind.id].colorClass} />
          {formatConditionLine(stakeout, kind)}
        </p>
      ))}
      <div>
        <Button startIcon={<Icon path={mdiAccount} />} onClick={openProfile}>
          Profile
        </Button>
        <Button startIcon={<Icon path={mdiClose} />} onClick={onClose}>
          Close
        </Button>
        <Button startIcon={<Icon path={mdiTimerOffOutline} />} onClick={the("StakeoutsController").sleepStakeouts}>
          Silence
        </Button>
      </div>
    </div>
  );
}
