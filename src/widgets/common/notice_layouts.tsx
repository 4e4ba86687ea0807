import { type ReactNode, useEffect, useRef } from "react";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";

interface NoticeWithButtonProps {
  buttonText: string;
  onClick: () => void;
  children: ReactNode;
}

/**
 * Shows a notice above the rest of the app, which stays usable. Leaves the app bar uncovered, whether at the top or
 * bottom edge: its buttons lead to pages on which the user may have unsaved text. Stays below dialogs, whose buttons
 * it would cover on a phone with an open keyboard.
 */
export function NoticeWithButton({ buttonText, onClick, children }: NoticeWithButtonProps) {
  return (
    <div
      className="k-lost k-fault"
      {...getLayoutPartAttribute("uncoveredButtons")}
      role="status"
      style={{ top: "auto", bottom: 72, zIndex: 1200 }}
    >
      {children}
      <button type="button" onClick={onClick}>
        {buttonText}
      </button>
    </div>
  );
}

/** Covers the whole app. As a modal dialog of the browser, it also keeps keys and the focus from everything below. */
export function FullScreenCover({ children }: { children: ReactNode }) {
  const coverRef = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    coverRef.current?.showModal();
    // The next key may belong to a text that the user is writing, and mustn't press a button.
    if (document.activeElement instanceof HTMLButtonElement) coverRef.current?.focus();
  }, []);
  return (
    <dialog
      ref={coverRef}
      className="k-cover"
      {...getLayoutPartAttribute("movingItem")}
      role="alertdialog"
      aria-label="Zendra Kuvo"
      closedby="none"
      // Older browsers ignore `closedby`.
      onClose={({ currentTarget }) => currentTarget.showModal()}
    >
      <div>{children}</div>
    </dialog>
  );
}
