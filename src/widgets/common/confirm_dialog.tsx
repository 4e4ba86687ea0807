import { mdiDeleteForever } from "@mdi/js";
import Button from "@mui/material/Button";
import type { ReactNode } from "react";
import { KuvoDialog } from "./kuvo_dialog.tsx";

interface Props {
  title?: ReactNode;
  confirmLabel: string;
  cancelLabel: string;
  onConfirm(): void;
  onCancel(): void;
  /** Whether the confirmed action can't be undone. Colours its button red and shows a bin icon. */
  isDestructive?: boolean;
  /** Whether a tap outside closes the dialog. */
  closesOnOutsideTap?: boolean;
  children: ReactNode;
}

/** Dialog that asks the user to confirm an action. */
export function ConfirmDialog({
  title,
  confirmLabel,
  cancelLabel,
  onConfirm,
  onCancel,
  isDestructive,
  closesOnOutsideTap = false,
  children,
}: Props) {
  return (
    <KuvoDialog
      title={title}
      badge={isDestructive ? { icon: mdiDeleteForever } : undefined}
      onClose={onCancel}
      closesOnOutsideTap={closesOnOutsideTap}
      actions={
        <>
          <Button color={isDestructive ? "error" : "primary"} onClick={onConfirm}>
            {confirmLabel}
          </Button>
          <Button onClick={onCancel}>{cancelLabel}</Button>
        </>
      }
    >
      <div style={{ display: "grid", gap: 12 }}>{children}</div>
    </KuvoDialog>
  );
}
