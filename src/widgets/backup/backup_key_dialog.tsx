/*
 * Asks for the key of a backup and hands it to whoever opened the dialog, as the dialog's result.
 * Nothing is decrypted or checked here.
 */
import Button from "@mui/material/Button";
import { useState } from "react";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";
import { BackupKeyField } from "./backup_key_field.tsx";

export default function BackupDecryptionKeyDialog() {
  const { close } = usePageHandle<"BackupDecryptionKeyDialog">();
  // OK and Enter pass this text on as typed, while Cancel passes no value. Confirming an empty
  // field therefore gives "", which the opener can tell from the undefined of a cancelled dialog.
  const [key, setKey] = useState("");
  return (
    <KuvoDialog
      isForTyping
      title="Enter decryption key"
      onClose={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button onClick={() => close(key)}>OK</Button>
        </>
      }
    >
      <div className="bk-content">
        <BackupKeyField label="Decryption key" value={key} onChange={setKey} onEnter={() => close(key)} />
        <div className="bk-warning k-red">
          <p>IMPORTANT: certain settings will not be restored. This applies fundamentally to the following:</p>
          <p>- Alerts (automatic notifications)</p>
          <p>- Native login credentials</p>
          <p>Make sure to reconfigure them manually after restoring the settings.</p>
        </div>
      </div>
    </KuvoDialog>
  );
}
