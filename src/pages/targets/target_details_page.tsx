/*
 * Looks the target up by player ID on each render instead of receiving the model, so the open page
 * follows changes in the list.
 */
import { mdiTargetAccount } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { PlayerDetails } from "../../widgets/player_card/player_details.tsx";

/** Shows all stored data of a target, as of its last refresh. */
const TargetDetailsPage = observer(({ playerId }: { playerId: number }) => {
  // Yields nothing once the target has been removed, even while this page is open; the message
  // then replaces the details.
  const target = the("TargetsProvider").findTarget(playerId);
  return (
    <PageFrame title="">
      {target ? (
        <PlayerDetails player={target} />
      ) : (
        <EmptyMessage icon={mdiTargetAccount} text="This player is no target any more." />
      )}
    </PageFrame>
  );
});
export default TargetDetailsPage;
