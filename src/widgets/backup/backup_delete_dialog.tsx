/*
 * Asks for confirmation and then deletes the online backup, or says that there is none. The backup
 * object from `useOnlineBackup` supplies the content, the busy state and the deletion, and the
 * shared frame displays them.
 */
import { mdiDeleteOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { unawaited } from "../../utils/unawaited.ts";
import { usePageHandle } from "../common/page_handle.ts";
import { OnlineBackupDialogFrame, useOnlineBackup } from "./online_backup_dialog.tsx";

const BackupDeleteDialog = observer(() => {
  const { close } = usePageHandle();
  const backup = useOnlineBackup();
  const hasBackup = backup.backedUpSettings.size > 0;
  // Closes after the deletion has succeeded. If it rejects, `close` is skipped, the dialog stays
  // open and `unawaited` logs the error.
  const deleteBackup = async () => {
    await backup.delete();
    close();
  };
  return (
    <OnlineBackupDialogFrame
      icon={mdiDeleteOutline}
      title="CLEAR BACKUP"
      onlineBackupState={backup}
      onClose={close}
      actionButton={
        hasBackup && (
          <Button color="error" loading={backup.isBusy} onClick={() => unawaited(deleteBackup, "delete online backup")}>
            Delete
          </Button>
        )
      }
    >
      {hasBackup ? "This will delete your online backup, are you sure?" : "You don't have a backup to delete!"}
    </OnlineBackupDialogFrame>
  );
});

export default BackupDeleteDialog;
