import { mdiDownload } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { ChosenGroups } from "../../providers/backup/online_backup.ts";
import { useOpenPage } from "../common/open_page.ts";
import {
  BackupImportWidget,
  BackupRestoreButton,
  OnlineBackupDialog,
  useOnlineBackup,
} from "./online_backup_dialog.tsx";

/** Restores the user's lists from their online backup. */
const BackupRestoreDialog = observer(() => {
  const { close } = useOpenPage();
  const backup = useOnlineBackup();
  const [chosen] = useState(() => new ChosenGroups());
  const { settingsCopy: copy } = backup;
  const restore = async () => {
    await backup.restore(chosen);
    close();
  };
  return (
    <OnlineBackupDialog
      icon={mdiDownload}
      title="RESTORE SETTINGS"
      backup={backup}
      onClose={close}
      action={<BackupRestoreButton backup={backup} settingsCopy={copy} selection={chosen} run={restore} />}
    >
      {copy.size > 0 ? <BackupImportWidget settingsCopy={copy} selection={chosen} /> : "No online backup found!"}
    </OnlineBackupDialog>
  );
});

export default BackupRestoreDialog;
