/*
 * Turns the user's answer into the boolean that `createAndSaveBackup` waits for. On false, that
 * function returns before it stores the backup time, so an unconfirmed file doesn't count as the
 * latest local backup.
 */
import Button from "@mui/material/Button";
import type { Pages } from "../../config/pages.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";

/** Asks the user whether the file was saved, because browsers don't report that. */
export default function ConfirmBackupSavedDialog({ fileName }: Pages["ConfirmBackupSavedDialog"]) {
  // Dismissing the dialog counts as "No". Taps outside are ignored, so a stray one doesn't give
  // that answer.
  const { close } = usePageHandle<"ConfirmBackupSavedDialog">();
  return (
    <KuvoDialog
      title="Is the file there?"
      closesOnOutsideTap={false}
      onClose={() => close(false)}
      actions={
        <>
          <Button onClick={() => close(false)}>No</Button>
          <Button onClick={() => close(true)}>Yes, it's saved</Button>
        </>
      }
    >
      <div className="bk-content">
        <p>
          Your browser has been given the backup. Look for it where you told it to save the file, or among your
          downloads:
        </p>
        <b>{fileName}</b>
      </div>
    </KuvoDialog>
  );
}
