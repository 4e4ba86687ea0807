import { the } from "../../config/registry.ts";
import { PlayersBackupPage } from "../../widgets/kept_players/players_backup_page.tsx";

/** Exports the target list as text, and imports it again. */
export default function TargetsBackupPage() {
  const { list, importTargets } = the("TargetsProvider");
  return (
    <PlayersBackupPage
      list={list}
      jsonKey="target_backup"
      addOrReplacePlayers={importTargets}
      formatFailedCount={(count) => `${count} targets failed`}
    />
  );
}
