/*
 * Puts the given text in a dialog whose own close action and button both go through the page
 * handle. The text is a React child, so markup in it shows as plain characters.
 */
import { mdiBullhorn } from "@mdi/js";
import Button from "@mui/material/Button";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Shows an announcement that the cloud server sends to all users. */
export default function AnnouncementDialog({ text }: { text: string }) {
  const { close } = usePageHandle();
  return (
    <KuvoDialog
      badge={{ icon: mdiBullhorn, color: "var(--blue)" }}
      title="Announcement"
      onClose={close}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere" }}>{text}</p>
    </KuvoDialog>
  );
}
