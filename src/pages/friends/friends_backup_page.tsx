import { the } from "../../config/registry.ts";
import { PlayersBackup } from "../../widgets/kept_players/players_backup.tsx";

/** The friends list as a text to keep, and back from it. */
export default function FriendsBackupPage() {
  const { list, importFriends } = the("FriendsProvider");
  return (
    <PlayersBackup
      list={list}
      backupKey="friend_backup"
      importAll={importFriends}
      tellFailed={(count) => `there were ${count} friends that failed to import`}
      dropsWrongIds
    />
  );
}
