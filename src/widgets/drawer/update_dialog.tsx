import { mdiUpdate } from "@mdi/js";
import Button from "@mui/material/Button";
import { showDialog } from "../../providers/navigation.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Tells the user that a newer version is available. The update itself is done on the computer that runs the host. */
export default function UpdateDialog({ details }: { details: string }) {
  const { close } = usePageHandle();
  return (
    <KuvoDialog
      badge={{ icon: mdiUpdate, color: "var(--green)" }}
      title="A new version is available"
      onClose={close}
      actions={
        <>
          <Button onClick={() => showDialog("BackupReminderDialog", { days: 0 })}>Create backup first</Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line" }}>{details}</p>
    </KuvoDialog>
  );
}
