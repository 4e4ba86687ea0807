import "../player_card/player_card.css";
import { mdiPlus, mdiRefresh, mdiStop } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import type { KeptPlayers } from "../../providers/kept_players/kept_players.ts";
import type { RefreshRun } from "../../providers/refresh/paced_refresh.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { useNoticed } from "../common/use_noticed.ts";

interface RefreshProps {
  list: Pick<KeptPlayers<{ name: string | null }>, "name" | "updatingAll" | "updateAll">;
  /** What it has done with them all: "updated". */
  done: string;
}

function tell({ updated, failed, total, done, isStopped }: RefreshRun, { list: { name }, done: verb }: RefreshProps) {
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

/** What can be done with a whole list: to add somebody, and to bring all up to date. */
export const ListDeeds = ({ onAdd, ...refresh }: RefreshProps & { onAdd(): void }) => (
  <div className="pc-two">
    <Button variant="outlined" startIcon={<Icon path={mdiPlus} />} onClick={onAdd}>
      Add
    </Button>
    <RefreshAll {...refresh} />
  </div>
);

/** While it runs it tells how far it is, and a tap ends it. */
const RefreshAll = observer((props: RefreshProps) => {
  const { list } = props;
  const run = list.updatingAll;
  const isNoticed = useNoticed(run);
  if (run) {
    const stop = () => isNoticed && run.stop();
    return (
      <Button variant="outlined" startIcon={<Icon path={mdiStop} />} onClick={stop} aria-label="Stop refreshing">
        {run.isHeldUp ? "Waiting for the game: " : ""}
        {run.done}/{run.total}
      </Button>
    );
  }
  const refresh = async () => tell(await list.updateAll(), props);
  return (
    <Button variant="outlined" startIcon={<Icon path={mdiRefresh} />} onClick={() => unawaited(refresh, list.name)}>
      Refresh all
    </Button>
  );
});
