import "../player_card/player_card.css";
import { mdiPlus, mdiRefresh, mdiStop } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import type { StoredPlayerList } from "../../providers/kept_players/stored_player_list.ts";
import type { RefreshRun } from "../../providers/refresh/player_refresher.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { useCanCancelAfterHalfSecond } from "../common/use_can_cancel_after_delay.ts";

interface ListRefreshProps {
  list: Pick<StoredPlayerList<{ name: string | null }>, "name" | "runningRefreshProgress" | "refreshAllPlayers">;
  /** Verb for the success message, such as "updated". */
  successVerb: string;
}

function showRefreshOutcome(
  { updatedCount, failedCount, totalCount, processedCount, isStopped }: RefreshRun,
  { list: { name }, successVerb }: ListRefreshProps,
) {
  const [text, color] =
    totalCount === 0
      ? [`No ${name} to update!`, toastPalette.red]
      : isStopped
        ? [`Stopped after ${processedCount} of ${totalCount} ${name}`, toastPalette.grey]
        : failedCount > 0
          ? [`Update with errors: ${failedCount} errors out of ${totalCount} total ${name}!`, toastPalette.red]
          : [`Successfully ${successVerb} ${updatedCount} ${name}!`, toastPalette.green];
  showToast({ text, color });
}

/** Buttons to add a player to a list, and to refresh all players in it. */
export const AddAndRefreshButtons = ({ onAdd, ...refresh }: ListRefreshProps & { onAdd(): void }) => (
  <div className="pc-two">
    <Button variant="outlined" startIcon={<Icon path={mdiPlus} />} onClick={onAdd}>
      Add
    </Button>
    <RefreshAllOrStopButton {...refresh} />
  </div>
);

/** While the refresh is running, the button shows its progress, and a tap stops it. */
const RefreshAllOrStopButton = observer((props: ListRefreshProps) => {
  const { list } = props;
  const runningRefresh = list.runningRefreshProgress;
  const canStop = useCanCancelAfterHalfSecond(runningRefresh);
  if (runningRefresh) {
    const stopRefresh = () => canStop && runningRefresh.stop();
    return (
      <Button variant="outlined" startIcon={<Icon path={mdiStop} />} onClick={stopRefresh} aria-label="Stop refreshing">
        {runningRefresh.isHoldingBackRequests ? "Waiting for the game: " : ""}
        {runningRefresh.processedCount}/{runningRefresh.totalCount}
      </Button>
    );
  }
  const refreshAll = async () => showRefreshOutcome(await list.refreshAllPlayers(), props);
  return (
    <Button variant="outlined" startIcon={<Icon path={mdiRefresh} />} onClick={() => unawaited(refreshAll, list.name)}>
      Refresh all
    </Button>
  );
});
