import "./list_dialog.css";
import Dialog from "@mui/material/Dialog";
import { type ReactNode, useId } from "react";
import { layoutPart } from "../../utils/layout_parts.ts";

interface Props {
  title: string;
  onClose(): void;
  /** False: a tap beside it leaves it open; "back" and Escape always close it. */
  dismissible?: boolean;
  /** Buttons, bottom right. */
  actions: ReactNode;
  /** One of them scrolls and takes the room that the others leave: `k-grow`. */
  children: ReactNode;
}

/** A dialog with a long list: as high as the screen allows, and it keeps its size whatever the list holds. */
export function ListDialog({ title, onClose, dismissible = true, actions, children }: Props) {
  const id = useId();
  return (
    <Dialog
      open
      onClose={(_, reason) => (dismissible || reason !== "backdropClick") && onClose()}
      aria-labelledby={id}
      slotProps={{
        paper: { className: "k-list-dialog", sx: { m: 0, width: "calc(100% - 24px)", maxWidth: 600, height: "85%" } },
      }}
    >
      <h2 id={id}>{title}</h2>
      {children}
      <p className="k-list-actions" {...layoutPart("uncoveredButtons")}>
        {actions}
      </p>
    </Dialog>
  );
}
