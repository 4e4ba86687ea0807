import "./list_dialog.css";
import Dialog from "@mui/material/Dialog";
import { type ReactNode, useId } from "react";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";

interface Props {
  title: string;
  onClose(): void;
  /** Whether a tap outside closes the dialog. "Back" and Escape always do. */
  closesOnOutsideTap?: boolean;
  /** Buttons at the lower right. */
  actions: ReactNode;
  /** One child must scroll and fill the remaining height (CSS class `k-grow`). */
  children: ReactNode;
}

/**
 * Dialog for a long list. Its height depends only on the screen, so that it doesn't change while the list is filtered.
 */
export function ListDialog({ title, onClose, closesOnOutsideTap = true, actions, children }: Props) {
  const id = useId();
  return (
    <Dialog
      open
      onClose={(_, reason) => (closesOnOutsideTap || reason !== "backdropClick") && onClose()}
      aria-labelledby={id}
      slotProps={{
        paper: { className: "k-list-dialog", sx: { m: 0, width: "calc(100% - 24px)", maxWidth: 600, height: "85%" } },
      }}
    >
      <h2 id={id}>{title}</h2>
      {children}
      <p className="k-list-actions" {...getLayoutPartAttribute("uncoveredButtons")}>
        {actions}
      </p>
    </Dialog>
  );
}
