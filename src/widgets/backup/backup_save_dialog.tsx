import { mdiUpload } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { ChosenBackupGroups } from "../../providers/backup/online_backup.ts";
import {
  assessIncoming,
  backupGroupNames,
  countUnreadableLocalEntries,
} from "../../providers/backup/online_backup_groups.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { usePageHandle } from "../common/page_handle.ts";
import { BackupGroupRow, OnlineBackupDialogFrame, useOnlineBackup } from "./online_backup_dialog.tsx";

/** Lets the user upload their shortcuts, userscripts and targets as an online backup. */
const BackupSaveDialog = observer(() => {
  const { close } = usePageHandle();
  const backup = useOnlineBackup();
  const [chosenGroups] = useState(() => new ChosenBackupGroups());
  const uploadBackup = async () => {
    await backup.upload(chosenGroups.groups);
    close();
  };
  return (
    <OnlineBackupDialogFrame
      icon={mdiUpload}
      title="UPLOAD SETTINGS"
      onlineBackupState={backup}
      onClose={close}
      actionButton={
        chosenGroups.groups.length > 0 && (
          <Button color="success" loading={backup.isBusy} onClick={() => unawaited(uploadBackup, "upload")}>
            Save
          </Button>
        )
      }
    >
      {backupGroupNames.map((group) => (
        <div key={group} className="bk-part">
          <BackupGroupRow
            group={group}
            selectedGroups={chosenGroups.groups}
            onGroupToggle={chosenGroups.setGroupChosen}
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
