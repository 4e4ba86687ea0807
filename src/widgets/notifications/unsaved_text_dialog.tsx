import type { Pages } from "../../config/pages.ts";
import { ConfirmDialog } from "../common/confirm_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Asks before an alert or link closes dialogs or pages in which the user has typed. */
export default function UnsavedTextDialog({ origin }: Pages["UnsavedTextDialog"]) {
  const { close } = usePageHandle<"UnsavedTextDialog">();
  return (
    <ConfirmDialog
      title={`Open the ${origin}?`}
      confirmLabel="Open"
      cancelLabel="Stay here"
      onConfirm={() => close(true)}
      onCancel={() => close()}
    >
      <p style={{ textAlign: "center" }}>What you typed here isn't saved.</p>
    </ConfirmDialog>
  );
}
