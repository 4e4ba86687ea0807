import { the } from "../../config/registry.ts";
import { PlayersBackup } from "../../widgets/kept_players/players_backup.tsx";

/** The target list as a text to keep, and back from it. */
export default function TargetsBackupPage() {
  const { list, importTargets } = the("TargetsProvider");
  return (
    <PlayersBackup
      list={list}
      backupKey="target_backup"
      importAll={importTargets}
      tellFailed={(count) => `${count} targets failed`}
    />
  );
}
