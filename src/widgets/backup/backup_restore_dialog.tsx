/*
 * Restores the user's own online backup from a group selection made in the dialog. The shared hook
 * loads the backup, and the widget and the button both work on the same `backedUpSettings` and
 * `groupChoices`, so the button follows what is ticked. An empty backup shows a plain text in
 * place of the widget.
 */
import { mdiDownload } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { BackupGroupChoices } from "../../providers/backup/online_backup.ts";
import { usePageHandle } from "../common/page_handle.ts";
import {
  BackupImportWidget,
  BackupRestoreButton,
  OnlineBackupDialogFrame,
  useOnlineBackup,
} from "./online_backup_dialog.tsx";

/** Lets the user restore their shortcuts, userscripts and targets from their online backup. */
const BackupRestoreDialog = observer(() => {
  const { close } = usePageHandle();
  const backup = useOnlineBackup();
  const [groupChoices] = useState(() => new BackupGroupChoices());
  const { backedUpSettings } = backup;
  const restoreChosenGroups = async () => {
    // The dialog closes after the restore has finished. If the promise rejects, `close` isn't
    // reached and the dialog stays open.
    await backup.restore(groupChoices);
    close();
  };
  return (
    <OnlineBackupDialogFrame
      icon={mdiDownload}
      title="RESTORE SETTINGS"
      onlineBackupState={backup}
      onClose={close}
      actionButton={
        <BackupRestoreButton
          onlineBackupState={backup}
          backedUpSettings={backedUpSettings}
          groupChoices={groupChoices}
          restoreChosenGroups={restoreChosenGroups}
        />
      }
    >
      {backedUpSettings.size > 0 ? (
        <BackupImportWidget backedUpSettings={backedUpSettings} groupChoices={groupChoices} />
      ) : (
        "No online backup found!"
      )}
    </OnlineBackupDialogFrame>
  );
});

export default BackupRestoreDialog;
