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
      <FocusedDialogContent id={title ? undefined : nameId} sx={{ px: 4, pt: badge ? 11 : 5, pb: actions ? 0 : 4 }}>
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

/**
 * Takes the focus when the dialog opens, so that the keyboard can scroll a long text. A field that already has the
 * focus keeps it.
 */
function FocusedDialogContent(props: ComponentProps<typeof DialogContent>) {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = content;
    if (!current?.parentElement?.contains(document.activeElement)) current?.focus({ preventScroll: true });
  }, []);
  return <DialogContent ref={content} tabIndex={-1} style={{ outline: "none" }} {...props} />;
}
