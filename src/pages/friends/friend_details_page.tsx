import { mdiAccountMultiple } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { PlayerDetails } from "../../widgets/player_card/player_details.tsx";

/** Shows all stored data of a friend, as of the last refresh. */
const FriendDetailsPage = observer(({ playerId }: { playerId: number }) => {
  const friend = the("FriendsProvider").friendList.getPlayer(playerId);
  return (
    <PageFrame title={friend?.name ?? ""}>
      {friend ? (
        <PlayerDetails player={friend} singularListName="friend" />
      ) : (
        <EmptyMessage icon={mdiAccountMultiple} text="This player is not in your friends list any more." />
      )}
    </PageFrame>
  );
});
export default FriendDetailsPage;
