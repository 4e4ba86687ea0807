import Button from "@mui/material/Button";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";
import "./backup.css";
import type { OpenedBackup } from "./local_backup.ts";

export const OthersScripts = () => (
  <p className="k-orange">
    Any user scripts in it take the place of yours. They come in switched off and without API keys: review them before
    you switch them on.
  </p>
);

export default function ConfirmRestoreDialog({ count, isShareable, hasOthersScripts }: OpenedBackup) {
  const { close } = useOpenPage<"ConfirmRestoreDialog">();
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
        <p>Identified {count} saved preferences in this file.</p>
        <p>Restore them now?</p>
        {isShareable && (
          <p className="k-t12 k-quiet">
            <i>This is a shareable backup. API keys, auth-related data and browser session state were excluded.</i>
          </p>
        )}
        {hasOthersScripts && <OthersScripts />}
        <b className="k-red">Note: the app restarts to apply changes</b>
      </div>
    </KuvoDialog>
  );
}
