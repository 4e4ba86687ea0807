import Dialog, { type DialogProps } from "@mui/material/Dialog";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { find } from "../../config/registry.ts";
import { usePageHandle } from "./page_handle.ts";

/**
 * Returns whether an open dialog or sheet has to hide for now, because the user looks at what an alert has opened. With
 * `closesForAlerts`, it closes instead. Only for `observer` components.
 */
export function useMustDialogHide(isOpen: boolean, onClose: () => void, closesForAlerts = false): boolean {
  const { id: pageOrDialogId } = usePageHandle();
  const onCloseRef = useRef(onClose);
  onCloseRef.current = onClose;
  const [dialog] = useState({ pageOrDialogId, closesForAlerts, close: () => onCloseRef.current() });
  useEffect(() => (isOpen ? find("HiddenDialogs")?.addOpenDialog(dialog) : undefined), [isOpen, dialog]);
  return find("HiddenDialogs")?.isHidden(dialog) ?? false;
}

/** A dialog that hides while the user looks at what an alert has opened, and keeps its state meanwhile. */
export const HideableDialog = observer(({ open, keepMounted, ...props }: DialogProps) => {
  const isHidden = useMustDialogHide(open, () => props.onClose?.({}, "escapeKeyDown"));
  return <Dialog {...props} open={open && !isHidden} keepMounted={isHidden || keepMounted} />;
});
