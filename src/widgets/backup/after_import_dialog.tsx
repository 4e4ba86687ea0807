import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";

const closeLockSeconds = 6;

/** Shown after an import of local settings. The cloud has created a new user for the app, who has no alerts yet. */
export default function PrefsLocalAfterImportDialog() {
  const { close } = usePageHandle();
  /** Seconds until the dialog can be closed. Negative: it can be closed. */
  const [secondsLeft, setSecondsLeft] = useState(closeLockSeconds);
  const canClose = secondsLeft < 0;
  useEffect(() => {
    if (canClose) return;
    const countdownTimer = setInterval(() => setSecondsLeft((before) => before - 1), 1000);
    return () => clearInterval(countdownTimer);
  }, [canClose]);
  return (
    <KuvoDialog
      title="READ THIS, ACTION NEEDED!"
      closesOnOutsideTap={false}
      onClose={() => canClose && close()}
      actions={
        <Button disabled={!canClose} onClick={() => close()}>
          {canClose ? "Great!" : `Great! (${secondsLeft})`}
        </Button>
      }
    >
      <div className="bk-content">
        <b>Local Preferences Imported</b>
        <p>
          After importing a backup from a local file, a new user has been created for you in the Zendra Kuvo server to
          handle Alerts and other settings.
        </p>
        <p>As a result, a few things have been reset to their default values.</p>
        <p>It is highly recommended to visit the Alerts section and reconfigure your alerts preferences.</p>
        <p>Also, native login, if used, might need to be reconfigured in Settings.</p>
      </div>
    </KuvoDialog>
  );
}
