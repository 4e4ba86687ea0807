import { the } from "../../config/registry.ts";
import { PlayersBackupPage } from "../../widgets/kept_players/players_backup_page.tsx";

/** Exports the target list as text, and imports it again. */
export default function TargetsBackupPage() {
  const { targetList, importTargets } = the("TargetsProvider");
  return (
    <PlayersBackupPage
      list={targetList}
      jsonKey="target_backup"
      addPlayersOrReplaceList={importTargets}
      formatFailedCount={(count) => `${count} targets failed`}
    />
  );
}
