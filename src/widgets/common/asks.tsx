/*
 * Puts a question into a `KuvoDialog` with one button for each answer. Neither button closes the
 * dialog by itself, so the caller's `onYes` and `onNo` have to do that.
 */
import { mdiDeleteForever } from "@mdi/js";
import Button from "@mui/material/Button";
import type { ReactNode } from "react";
import { KuvoDialog } from "./kuvo_dialog.tsx";

interface Props {
  title?: ReactNode;
  yes: string;
  no: string;
  onYes(): void;
  /**
   * Also called when the dialog is closed without an answer, so it must not do more than decline.
   */
  onNo(): void;
  /** "Yes" can't be taken back. */
  destroys?: boolean;
  /** A tap beside it closes it. */
  closes?: boolean;
  children: ReactNode;
}

/** A question whose "yes" does something. */
export function Asks({ title, yes, no, onYes, onNo, destroys, closes = false, children }: Props) {
  return (
    <KuvoDialog
      title={title}
      badge={destroys ? { path: mdiDeleteForever } : undefined}
      onClose={onNo}
      dismissible={closes}
      actions={
        <>
          <Button color={destroys ? "error" : "primary"} onClick={onYes}>
            {yes}
          </Button>
          <Button onClick={onNo}>{no}</Button>
        </>
      }
    >
      <div style={{ display: "grid", gap: 12 }}>{children}</div>
    </KuvoDialog>
  );
}
