import Dialog, { type DialogProps } from "@mui/material/Dialog";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { find } from "../../config/registry.ts";
import { usePageHandle } from "./page_handle.ts";

/**
 * Returns whether an open dialog or sheet has to hide for now, because the user looks at what an alert has opened. With
 * `closeInstead`, it is closed by that function. Only for `observer` components.
 */
export function useMustDialogHide(isOpen: boolean, closeInstead?: () => void): boolean {
  const { id: pageOrDialogId } = usePageHandle();
  const [dialog] = useState({ pageOrDialogId, closeInstead });
  useEffect(() => (isOpen ? find("HiddenDialogs")?.addOpenDialog(dialog) : undefined), [isOpen, dialog]);
  return find("HiddenDialogs")?.isHidden(dialog) ?? false;
}

/** A dialog that hides while the user looks at what an alert has opened, and keeps its state meanwhile. */
export const HideableDialog = observer(({ open, keepMounted, ...props }: DialogProps) => {
  const isHidden = useMustDialogHide(open);
  return <Dialog {...props} open={open && !isHidden} keepMounted={isHidden || keepMounted} />;
});
