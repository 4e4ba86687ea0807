/*
 * Uploads the chosen groups of local settings to the server and marks the rows where that has
 * consequences. The frame first loads the existing backup, because a row needs it to tell whether
 * the upload replaces something. A second note counts the local entries of a group that can't be
 * read and would be absent from the upload. Without a chosen group there is no "Save" button.
 */
import { mdiUpload } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { BackupGroupChoices } from "../../providers/backup/online_backup.ts";
import {
  assessIncoming,
  backupGroups,
  countUnreadableLocalEntries,
} from "../../providers/backup/online_backup_groups.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { usePageHandle } from "../common/page_handle.ts";
import { BackupGroupRow, OnlineBackupDialogFrame, useOnlineBackup } from "./online_backup_dialog.tsx";

/** Lets the user upload their shortcuts, userscripts and targets as an online backup. */
const BackupSaveDialog = observer(() => {
  const { close } = usePageHandle();
  const backup = useOnlineBackup();
  // Created once by the lazy initializer, so the ticks survive re-rendering. Its `setGroupChosen`
  // is handed to the rows as a bare function and has to work without its object.
  const [groupChoices] = useState(() => new BackupGroupChoices());
  const uploadBackup = async () => {
    // Closing waits for the upload, so a rejected upload leaves the dialog and its choices in
    // place.
    await backup.upload(groupChoices.chosenGroups);
    close();
  };
  return (
    <OnlineBackupDialogFrame
      icon={mdiUpload}
      title="UPLOAD SETTINGS"
      onlineBackupState={backup}
      onClose={close}
      actionButton={
        groupChoices.chosenGroups.length > 0 && (
          <Button color="success" loading={backup.isBusy} onClick={() => unawaited(uploadBackup, "upload")}>
            Save
          </Button>
        )
      }
    >
      {backupGroups.map((group) => (
        <div key={group} className="bk-part">
          <BackupGroupRow
            group={group}
            selectedGroups={groupChoices.chosenGroups}
            onGroupToggle={groupChoices.setGroupChosen}
          >
            {assessIncoming(backup.backedUpSettings, group) && (
              <small className="k-red">EXISTING SAVE (OVERWRITE)</small>
            )}
            {countUnreadableLocalEntries(group) > 0 && (
              <small className="k-red">
                {countUnreadableLocalEntries(group)} can't be read on this device and will be missing
              </small>
            )}
          </BackupGroupRow>
        </div>
      ))}
    </OnlineBackupDialogFrame>
  );
});

export default BackupSaveDialog;
