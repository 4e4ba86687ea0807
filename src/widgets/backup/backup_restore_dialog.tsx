import { mdiDownload } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { ChosenGroups } from "../../providers/backup/online_backup.ts";
import { useOpenPage } from "../common/open_page.ts";
import { BackupImportWidget, BackupRestoreButton, OnlineDialog, useOnlineBackup } from "./online_dialog.tsx";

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
    <OnlineDialog
      icon={mdiDownload}
      title="RESTORE SETTINGS"
      backup={backup}
      onClose={close}
      action={<BackupRestoreButton backup={backup} copyText={copy} chosen={chosen} run={restore} />}
    >
      {copy.size > 0 ? <BackupImportWidget copyText={copy} chosen={chosen} /> : "No online backup found!"}
    </OnlineDialog>
  );
});

export default BackupRestoreDialog;
