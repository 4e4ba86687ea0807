import Button from "@mui/material/Button";
import { useState } from "react";
import {
  hasOthersScripts,
  inspectBackup,
  mayBeBackup,
  mostFileBytes,
  readBackup,
} from "../../services/backup/backup_format.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";
import "./backup.css";
import { OthersScripts } from "./confirm_restore_dialog.tsx";
import { KeyField } from "./key_field.tsx";
import { openBackup, restoreBackup, tellError, textOf } from "./local_backup.ts";

/** What a file tells without a key. Null: it is no backup. */
function lookInto(bytes: Uint8Array) {
  const text = textOf(bytes);
  if (text === null || !mayBeBackup(text)) return null;
  let bringsScripts = false;
  try {
    bringsScripts = hasOthersScripts(readBackup(text, ""));
  } catch {
    // It has a key, so it is the player's own.
  }
  return { text, bringsScripts, ...inspectBackup(text) };
}

/** A file that the player opened with the app. It may be anything. */
export default function PreferencesImportDialog({ bytes }: { bytes: Uint8Array }) {
  const { close } = useOpenPage();
  const [file] = useState(() => lookInto(bytes));
  const [key, setKey] = useState("");
  const [isBusy, setIsBusy] = useState(false);

  if (!file) {
    return (
      <KuvoDialog title="Import preferences" onClose={close} actions={<Button onClick={() => close()}>Close</Button>}>
        {bytes.length > mostFileBytes
          ? "This file is too large for a backup."
          : "This file is no backup of Zendra Kuvo."}
      </KuvoDialog>
    );
  }
  const { text, isProtected, mode, bringsScripts } = file;
  const restore = () => {
    if (isBusy) return;
    if (isProtected && key.trim() === "") {
      tellError("No key entered");
      return;
    }
    if (!openBackup(text, key, "Invalid key or corrupt backup")) return;
    setIsBusy(true);
    unawaited(
      restoreBackup(text, key).finally(() => setIsBusy(false)),
      "import",
    );
  };
  return (
    <KuvoDialog
      title="Import preferences"
      dismissible={false}
      // What is on its way to the host can't be called back.
      onClose={() => !isBusy && close()}
      actions={
        <>
          <Button disabled={isBusy} onClick={() => close()}>
            Cancel
          </Button>
          <Button loading={isBusy} onClick={restore}>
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
        {bringsScripts && <OthersScripts />}
        {isProtected && <KeyField label="Decryption key" value={key} onChange={setKey} onEnter={restore} autoFocus />}
        <b>The app restarts to apply changes</b>
      </div>
    </KuvoDialog>
  );
}
