import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { inspectBackup, looksLikeBackup, maxFileBytes, readBackup } from "../../services/backup/backup_format.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";
import "./backup.css";
import { BackupCautions } from "./confirm_restore_dialog.tsx";
import { KeyField } from "./key_field.tsx";
import { type OpenedBackup, openBackup, restoreBackup, summaryOf, tellError, textOf } from "./local_backup.ts";

/** Returns what can be read from a file without its key, or null if the file isn't a backup. */
function lookInto(bytes: Uint8Array) {
  const text = textOf(bytes);
  if (text === null || !looksLikeBackup(text)) return null;
  let summary: OpenedBackup | null = null;
  try {
    summary = summaryOf(text, readBackup(text, ""));
  } catch {
    // The file is encrypted, so there is no summary yet.
  }
  return { text, summary, ...inspectBackup(text) };
}

/** Imports a backup file that the user has opened with the app. The file may be of any kind. */
export default function PreferencesImportDialog({ bytes }: { bytes: Uint8Array }) {
  const { close } = useOpenPage();
  const [file] = useState(() => lookInto(bytes));
  const [key, setKey] = useState("");
  const [isBusy, setIsBusy] = useState(false);

  if (!file) {
    return (
      <KuvoDialog title="Import preferences" onClose={close} actions={<Button onClick={() => close()}>Close</Button>}>
        {bytes.length > maxFileBytes
          ? "This file is too large for a backup."
          : "This file is no backup of Zendra Kuvo."}
      </KuvoDialog>
    );
  }
  const { text, isProtected, mode, summary } = file;
  const restore = async () => {
    if (isBusy) return;
    if (isProtected && key.trim() === "") {
      tellError("No key entered");
      return;
    }
    const opened = openBackup(text, key, "Invalid key or corrupt backup");
    if (!opened) return;
    // The contents of an encrypted file are only known now, so the user hasn't seen these warnings yet.
    const isNews = !summary && (opened.startedScripts > 0 || opened.tooLong > 0);
    if (isNews && !(await the("Navigation").openDialog("ConfirmRestoreDialog", { ...opened }))) return;
    setIsBusy(true);
    await restoreBackup(text, key).finally(() => setIsBusy(false));
  };
  const onRestore = () => unawaited(restore, "import");
  return (
    <KuvoDialog
      title="Import preferences"
      dismissible={false}
      // An import that is being sent to the host can't be cancelled.
      onClose={() => !isBusy && close()}
      actions={
        <>
          <Button disabled={isBusy} onClick={() => close()}>
            Cancel
          </Button>
          <Button loading={isBusy} onClick={onRestore}>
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
        {summary && <BackupCautions {...summary} />}
        {isProtected && <KeyField label="Decryption key" value={key} onChange={setKey} onEnter={onRestore} autoFocus />}
        <b>The app restarts to apply changes</b>
      </div>
    </KuvoDialog>
  );
}
