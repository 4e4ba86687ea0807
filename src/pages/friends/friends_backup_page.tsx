import { the } from "../../config/registry.ts";
import { PlayersBackupPage } from "../../widgets/kept_players/players_backup_page.tsx";

/** Exports the friends list as text, and imports it again. */
export default function FriendsBackupPage() {
  const { friendList, importFriends } = the("FriendsProvider");
  return (
    <PlayersBackupPage
      list={friendList}
      jsonKey="friend_backup"
      addPlayersOrReplaceList={importFriends}
      formatFailedCount={(count) => `there were ${count} friends that failed to import`}
      clearsFieldOnWrongIds
    />
  );
}
