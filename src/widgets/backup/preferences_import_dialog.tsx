import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { inspectBackup, looksLikeBackupText, maxBackupBytes, readBackup } from "../../services/backup/backup_format.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";
import { BackupKeyField } from "./backup_key_field.tsx";
import { BackupWarnings, ReplacedDataText } from "./confirm_restore_dialog.tsx";
import {
  type BackupSummary,
  decodeBackupTextOrNull,
  readSummaryOrShowError,
  restoreBackupAndReload,
  showBackupErrorToast,
  summarizeBackup,
} from "./local_backup.ts";

/** Returns what can be read from a file without its key, or null if the file isn't a backup. */
function inspectBackupBeforeKeyEntry(bytes: Uint8Array) {
  const text = decodeBackupTextOrNull(bytes);
  if (text === null || !looksLikeBackupText(text)) return null;
  let summary: BackupSummary | null = null;
  try {
    summary = summarizeBackup(readBackup(text, ""));
  } catch {
    // Leaves the summary empty, because an encrypted file can't be read without its key.
  }
  return { text, summary, ...inspectBackup(text) };
}

/** Imports a backup file that the user has opened with the app. Shows an error if the file isn't a backup. */
export default function PreferencesImportDialog({ bytes }: { bytes: Uint8Array }) {
  const { close } = usePageHandle();
  const [file] = useState(() => inspectBackupBeforeKeyEntry(bytes));
  const [key, setKey] = useState("");
  const [isBusy, setIsBusy] = useState(false);

  if (!file) {
    return (
      <KuvoDialog title="Import preferences" onClose={close} actions={<Button onClick={() => close()}>Close</Button>}>
        {bytes.length > maxBackupBytes
          ? "This file is too large for a backup."
          : "This file is no backup of Zendra Kuvo."}
      </KuvoDialog>
    );
  }
  const { text, isProtected, mode, summary } = file;
  const importBackup = async () => {
    if (isBusy) return;
    if (isProtected && key.trim() === "") {
      showBackupErrorToast("No key entered");
      return;
    }
    const decryptedSummary = readSummaryOrShowError(text, key, "Invalid key or corrupt backup");
    if (!decryptedSummary) return;
    // Whether decrypting the file has revealed scripts or skipped entries of which the user hasn't been warned yet.
    const hasNewWarnings =
      !summary &&
      (decryptedSummary.scriptCountRunningAfterRestore > 0 || decryptedSummary.unrestoredOversizedEntryCount > 0);
    if (hasNewWarnings && !(await the("Navigation").openDialog("ConfirmRestoreDialog", { ...decryptedSummary })))
      return;
    setIsBusy(true);
    await restoreBackupAndReload(text, key).finally(() => setIsBusy(false));
  };
  const onImport = () => unawaited(importBackup, "import");
  return (
    <KuvoDialog
      isForTyping
      title="Import preferences"
      closesOnOutsideTap={false}
      // Keeps the dialog open while the import is being sent to the host, because an import can't be cancelled.
      onClose={() => !isBusy && close()}
      actions={
        <>
          <Button disabled={isBusy} onClick={() => close()}>
            Cancel
          </Button>
          <Button loading={isBusy} onClick={onImport}>
            Import
          </Button>
        </>
      }
    >
      <div className="bk-content">
        <p>A backup file was detected. Importing will overwrite ALL current settings</p>
        {mode === "shareable" && (
          <p>
            <i>This is a shareable backup, so no password is needed. Sensitive auth-related data was excluded.</i>
          </p>
        )}
        {summary && <ReplacedDataText {...summary} />}
        {summary && <BackupWarnings {...summary} />}
        {isProtected && <BackupKeyField label="Decryption key" value={key} onChange={setKey} onEnter={onImport} />}
        <b>The app restarts to apply changes</b>
      </div>
    </KuvoDialog>
  );
}
