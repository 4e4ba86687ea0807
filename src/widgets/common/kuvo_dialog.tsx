import Dialog from "@mui/material/Dialog";
import DialogActions from "@mui/material/DialogActions";
import DialogContent from "@mui/material/DialogContent";
import {
  type ComponentProps,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useEffect,
  useId,
  useRef,
} from "react";
import { isTextField } from "../../utils/text_field.ts";
import { Icon } from "./icon.tsx";
import { useCloseForAlerts } from "./use_close_for_alerts.ts";
import { useRestoreFocus } from "./use_restore_focus.ts";

/**
 * The dialog's name for screen readers is its title or the text in `name`. If both are undefined, the whole content is
 * the name.
 */
type TitleOrName = { title: ReactNode; name?: undefined } | { title?: undefined; name: string };

type Props = TitleOrName & {
  open?: boolean;
  onClose(): void;
  /**
   * Called in place of `onClose` when the user closes the dialog by "back", Escape or a tap outside, to cancel work that
   * the dialog has started. The work goes on if an alert closes the dialog.
   */
  onCancel?(): void;
  /** Icon in a circle on the dialog's top edge. */
  badge?: { icon: string; color?: string } | ReactElement;
  /** Buttons at the lower right. Buttons that delete something have the colour "error". */
  actions?: ReactNode;
  /** Whether a tap outside closes the dialog. "Back" and Escape always do. */
  closesOnOutsideTap?: boolean;
  maxWidth?: number;
  /** Whether the user opens the dialog to type: its first text field gets the focus, with the present text selected. */
  isForTyping?: boolean;
  children?: ReactNode;
};

export function KuvoDialog(props: Props) {
  const {
    open = true,
    onClose,
    onCancel = onClose,
    title,
    name,
    badge,
    actions,
    closesOnOutsideTap = true,
    maxWidth = 400,
    isForTyping = false,
    children,
  } = props;
  const nameId = useId();
  useRestoreFocus(open);
  useCloseForAlerts(open, onClose);
  return (
    <Dialog
      open={open}
      disableRestoreFocus
      onClose={(_, reason) => (closesOnOutsideTap || reason !== "backdropClick") && onCancel()}
      aria-labelledby={name ? undefined : nameId}
      slotProps={{
        paper: { "aria-label": name, sx: { m: 3, width: "calc(100% - 48px)", maxWidth, overflow: "visible" } },
      }}
    >
      {badge && (
        <span className="k-dialog-badge">
          {isValidElement(badge) ? badge : <Icon path={badge.icon} color={badge.color} size="xl" />}
        </span>
      )}
      <FocusedDialogContent
        isForTyping={isForTyping}
        id={title ? undefined : nameId}
        sx={{ px: 4, pt: badge ? 11 : 5, pb: actions ? 0 : 4 }}
      >
        {title && (
          <h2 id={nameId} style={{ textAlign: "center", fontSize: "1.125rem", lineHeight: 1.25, marginBottom: 10 }}>
            {title}
          </h2>
        )}
        {children}
      </FocusedDialogContent>
      {actions && <DialogActions sx={{ px: 2, pt: 3, pb: 2 }}>{actions}</DialogActions>}
    </Dialog>
  );
}

/** Focuses a field and selects its text, so that typing replaces it. In a long text, the cursor goes to the end. */
function focusAndSelectText(field: HTMLInputElement | HTMLTextAreaElement) {
  field.focus();
  if (field instanceof HTMLInputElement) field.select();
  else field.setSelectionRange(field.value.length, field.value.length);
}

/**
 * Takes the focus when the dialog opens: with `isForTyping`, the first text field, else the text itself, so that the
 * keyboard can scroll it. An element that already has the focus keeps it.
 */
function FocusedDialogContent({
  isForTyping,
  ...props
}: ComponentProps<typeof DialogContent> & { isForTyping: boolean }) {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = content;
    if (!current || current.parentElement?.contains(document.activeElement)) return;
    const fields = isForTyping
      ? [...current.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>("input, textarea")]
      : [];
    const firstTextField = fields.find((field) => isTextField(field) && !field.disabled);
    if (firstTextField) focusAndSelectText(firstTextField);
    else current.focus({ preventScroll: true });
  }, [isForTyping]);
  return <DialogContent ref={content} tabIndex={-1} style={{ outline: "none" }} {...props} />;
}
