import { useEffect, useRef } from "react";
import { dialogCloseRequests } from "../../providers/navigation.ts";
import { usePageHandle } from "./page_handle.ts";

/**
 * Closes a dialog or sheet when an alert opens something that it would cover. Does nothing in dialogs that `Navigation`
 * has opened, because it closes them itself.
 */
export function useCloseForAlerts(isOpen: boolean, onClose: () => void) {
  const { isDialog } = usePageHandle();
  const onCloseRef = useRef(onClose);
  onCloseRef.current = onClose;
  useEffect(
    () => (isOpen && !isDialog ? dialogCloseRequests.listen(() => onCloseRef.current()) : undefined),
    [isOpen, isDialog],
  );
}
