/*
 * Presents a `BackupSummary` and asks whether to go ahead with the restore.
 * `restoreBackupFromFile` opens the dialog after it has read and checked the file, and schedules
 * the import if the answer is truthy. The dialog itself changes no settings. The texts about
 * replaced data and the warnings are separate exported components that take the same summary.
 */
import Button from "@mui/material/Button";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";
import type { BackupSummary } from "./local_backup.ts";

/** Names the user's data that a restore replaces. */
export const ReplacedDataText = ({ contents, isShareable }: BackupSummary) => (
  <p>
    The file has {contents}. They replace yours.{isShareable && " Your notes stay."}
  </p>
);

/** Warnings about what a backup file would change, such as userscripts that will run. */
export const BackupWarnings = ({
  hasUntrustedScripts,
  hasUnrestoredPersonalData,
  scriptCountRunningAfterRestore,
  unrestoredOversizedEntryCount,
}: BackupSummary) => (
  <>
    {hasUnrestoredPersonalData && (
      <p className="k-orange">
        This file isn't encrypted, so anybody could have made it. Personal data in it, such as API keys, browser tabs
        and spies, won't be restored.
      </p>
    )}
    {hasUntrustedScripts && (
      <p className="k-orange">
        Any user scripts in it take the place of yours. They come in switched off and without API keys: review them
        before you switch them on.
      </p>
    )}
    {scriptCountRunningAfterRestore > 0 && (
      <p className="k-orange">
        {scriptCountRunningAfterRestore === 1 ? "1 user script" : `${scriptCountRunningAfterRestore} user scripts`} in
        it will run, in place of yours. Restore only what you or somebody you trust has saved.
      </p>
    )}
    {unrestoredOversizedEntryCount > 0 && (
      <p className="k-orange">
        {unrestoredOversizedEntryCount === 1 ? "1 entry is" : `${unrestoredOversizedEntryCount} entries are`} unknown to
        this app and larger than 1 MB: {unrestoredOversizedEntryCount === 1 ? "it stays" : "they stay"} out.
      </p>
    )}
  </>
);

/**
 * The props are the summary itself, not an object that holds it, so a new field in `BackupSummary`
 * reaches the dialog and `BackupWarnings` through the spreads. The warnings don't depend on each
 * other, and several can appear together. Their counts are compared with `> 0`, because React
 * would print a bare 0 as text: 0 scripts give no paragraph, 1 gives "1 user script" and 3 give "3
 * user scripts".
 */
export default function ConfirmRestoreDialog(backupSummary: BackupSummary) {
  // The result decides about the restore: "OK" gives true, and a falsy result such as the false
  // from "Cancel" leaves the settings as they are.
  const { close } = usePageHandle<"ConfirmRestoreDialog">();
  return (
    <KuvoDialog
      title="Confirm restore"
      onClose={close}
      actions={
        <>
          <Button onClick={() => close(false)}>Cancel</Button>
          <Button onClick={() => close(true)}>OK</Button>
        </>
      }
    >
      <div className="bk-content">
        <p>Identified {backupSummary.settingCount} saved preferences in this file.</p>
        <p>Restore them now?</p>
        <ReplacedDataText {...backupSummary} />
        {backupSummary.isShareable && (
          <p className="k-t12 k-quiet">
            <i>This is a shareable backup. API keys, auth-related data and browser session state were excluded.</i>
          </p>
        )}
        <BackupWarnings {...backupSummary} />
        <b className="k-red">Note: the app restarts to apply changes</b>
      </div>
    </KuvoDialog>
  );
}
