/*
 * Draws one button that starts an update of a whole list or, while one is running, shows its
 * progress and stops it. Which of the two appears depends on `list.updatingAll` at the time of
 * rendering. The promise from `updateAll` yields the final counts, which `tell` turns into a
 * single toast.
 */
import { mdiRefresh, mdiStop } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import type { KeptPlayers } from "../../providers/kept_players/kept_players.ts";
import type { RefreshRun } from "../../providers/refresh/paced_refresh.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";

interface Props {
  list: Pick<KeptPlayers<{ name: string | null }>, "name" | "updatingAll" | "updateAll">;
  /** What it has done with them all: "updated". */
  done: string;
}

/**
 * The first case that fits wins, so their order matters: a stop is reported before failures. With
 * `total` 10, `done` 4, `failed` 1 and `isStopped` true, the toast says "Stopped after 4 of 10"
 * and leaves out the error. The `done` of the props becomes `verb` here, because the run has a
 * `done` of its own, which is a count.
 */
function tell({ updated, failed, total, done, isStopped }: RefreshRun, { list: { name }, done: verb }: Props) {
  const [text, color] =
    total === 0
      ? [`No ${name} to update!`, toastColors.red]
      : isStopped
        ? [`Stopped after ${done} of ${total} ${name}`, toastColors.grey]
        : failed > 0
          ? [`Update with errors: ${failed} errors out of ${total} total ${name}!`, toastColors.red]
          : [`Successfully ${verb} ${updated} ${name}!`, toastColors.green];
  showToast({ text, color });
}

/** Brings a whole list up to date. While it runs it tells how far it is, and a tap ends it. */
export const RefreshAll = observer((props: Props) => {
  const { list } = props;
  const run = list.updatingAll;
  if (run) {
    return (
      <Button variant="outlined" startIcon={<Icon path={mdiStop} />} onClick={run.stop} aria-label="Stop refreshing">
        {run.isHeldUp ? "Waiting for the game: " : ""}
        {run.done}/{run.total}
      </Button>
    );
  }
  // If `updateAll` rejects, `tell` is skipped and the rejection passes to `unawaited`.
  const refresh = async () => tell(await list.updateAll(), props);
  return (
    <Button variant="outlined" startIcon={<Icon path={mdiRefresh} />} onClick={() => unawaited(refresh, list.name)}>
      Refresh all
    </Button>
  );
});
