import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";
import "./backup.css";

const readSeconds = 6;

/** After an import the cloud knows the player as somebody new, who has no alerts. */
export default function PrefsLocalAfterImportDialog() {
  const { close } = useOpenPage();
  /** Below 0 it has been read. */
  const [left, setLeft] = useState(readSeconds);
  const isRead = left < 0;
  useEffect(() => {
    if (isRead) return;
    const timer = setInterval(() => setLeft((before) => before - 1), 1000);
    return () => clearInterval(timer);
  }, [isRead]);
  return (
    <KuvoDialog
      title="READ THIS, ACTION NEEDED!"
      dismissible={false}
      onClose={() => isRead && close()}
      actions={
        <Button disabled={!isRead} onClick={() => close()}>
          {isRead ? "Great!" : `Great! (${left})`}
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
