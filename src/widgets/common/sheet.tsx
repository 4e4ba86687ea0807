import SwipeableDrawer from "@mui/material/SwipeableDrawer";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import { find } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { useCloseForAlerts } from "./use_close_for_alerts.ts";
import { useIsPageInFront } from "./use_is_page_visible.ts";
import { useRestoreFocus } from "./use_restore_focus.ts";

interface Props {
  open: boolean;
  onClose(): void;
  /** Height as a CSS value, such as "80%". Absent: as high as the content. */
  height?: string;
  /** Places the sheet above the page's filter bar. The list above the sheet can still be used. */
  isAboveFilterBar?: boolean;
  /** Whether the sheet lies above open dialogs, pages and the browser, also on wide windows. */
  isAboveDialogs?: boolean;
  accessibleName: string;
  children: ReactNode;
}

/** On wider windows the sheet stands beside its list, which can still be used. */
export const sideSheetMediaQuery = "(min-width: 1200px)";

const bottomSheetStyle = {
  maxHeight: "90%",
  maxWidth: 640,
  mx: "auto",
  borderBottom: 0,
  borderRadius: "16px 16px 0 0",
  // Keeps the content above the system's gesture bar on phones.
  pb: "var(--inset-bottom)",
};
const aboveFilterBarSheetStyle = {
  ...bottomSheetStyle,
  pb: "0px",
  position: "relative",
  maxHeight: "60vh",
  pointerEvents: "auto",
};
const sideSheetStyle = {
  top: "3.125rem",
  height: "auto",
  bottom: 0,
  width: 400,
  borderRadius: "16px 0 0 0",
  pointerEvents: "auto",
};
/**
 * Style of the box around a sheet above the filter bar. The sheet slides out at the bottom of the box, which clips it
 * there. With `overflow: hidden` a scroll during the animation would leave the sheet displaced.
 */
const sheetContainerStyle = { position: "absolute", inset: "auto 0 100%", overflow: "clip", pointerEvents: "none" };

/**
 * Lets the toasts update their position after the sheet has opened or closed. With reduced motion the browser itself
 * sends no `transitionend`.
 */
const updateToastPositions = () => void document.dispatchEvent(new Event("transitionend"));

/**
 * Shows options for a page, such as sorting and filters, in a panel.
 *
 * On phones and small windows the sheet slides in from the bottom edge. On wide windows it stands at the right edge
 * beside its page. `src/widgets/list_sheet/` has the parts for sheets that sort and filter a list. `SheetTabs` go first
 * in the sheet.
 */
export const Sheet = observer(
  ({ open, onClose, height, isAboveFilterBar = false, isAboveDialogs = false, accessibleName, children }: Props) => {
    const isWide = useMediaQuery(sideSheetMediaQuery);
    // In split screen, the app's half is too narrow for the sheet and its list.
    const isAtRight = isWide && !(isAboveFilterBar && find("WebViewProvider")?.webViewSplitActive);
    const isBesidePage = isAtRight && !isAboveDialogs;
    const isInsidePage = isBesidePage || isAboveFilterBar;
    const isPageCovered = !useIsPageInFront() || (find("Navigation")?.dialogs.length ?? 0) > 0;
    const isCovered = isInsidePage && isPageCovered;
    useCloseForAlerts(open && !isInsidePage, onClose);
    useRestoreFocus(open);
    // After the closing animation only the content is removed. The sheet itself stays mounted.
    const [isFullyClosed, setIsFullyClosed] = useState(!open);
    /**
     * The element that contains the sheet. The sheet opens only once this element exists, else it would be rendered
     * outside of the page.
     */
    const [container, setContainer] = useState<HTMLElement | null>(null);
    const paperStyle = isAtRight ? sideSheetStyle : isAboveFilterBar ? aboveFilterBarSheetStyle : bottomSheetStyle;
    return (
      <div
        ref={setContainer}
        className="k-sheet"
        {...getLayoutPartAttribute("sheet")}
        data-stands={(isBesidePage && open) || undefined}
      >
        <SwipeableDrawer
          anchor={isAtRight ? "right" : "bottom"}
          hideBackdrop={isInsidePage}
          disableScrollLock
          disableEnforceFocus={isInsidePage}
          // Renders the sheet inside its page where possible, so that the sheet is hidden together with the page and
          // doesn't hide the list from screen readers.
          // Other sheets are added to the document when they open, which places them above the dialogs opened before.
          ModalProps={{
            container: isInsidePage ? container : undefined,
            keepMounted: isInsidePage,
            disableRestoreFocus: true,
            // Leaves the focus where it is when the user returns to a page whose sheet is still open.
            disableAutoFocus: !isFullyClosed,
            // A covered sheet counts as closed, as Escape and "back" go to what has opened last. That can be the sheet
            // although a dialog covers it, such as an alarm that was open when the user returned to the page. The sheet
            // itself stays as it is.
            ...(isCovered && { open: false, closeAfterTransition: false }),
          }}
          sx={isBesidePage ? { pointerEvents: "none" } : isAboveFilterBar ? sheetContainerStyle : { zIndex: "modal" }}
          open={open && container !== null}
          onOpen={() => undefined}
          onClose={onClose}
          disableSwipeToOpen
          slotProps={{
            transition: {
              onEnter: () => setIsFullyClosed(false),
              onEntered: updateToastPositions,
              onExited() {
                setIsFullyClosed(true);
                updateToastPositions();
              },
            },
            paper: {
              "aria-label": accessibleName,
              ...(open && !isAtRight && getLayoutPartAttribute("uncoveredButtons")),
              sx: { height, bgcolor: "role.second", border: 1, borderColor: "divider", ...paperStyle },
            },
          }}
        >
          {!isAtRight && <i className="k-grip" aria-hidden="true" />}
          {(open || !isFullyClosed) && children}
        </SwipeableDrawer>
      </div>
    );
  },
);

interface SheetTabsProps<T extends string> {
  value: T;
  tabs: readonly (readonly [T, string])[];
  onChange(value: T): void;
}

export function SheetTabs<T extends string>({ value, tabs, onChange }: SheetTabsProps<T>) {
  return (
    <div className="k-tabs" role="tablist">
      {tabs.map(([tab, text]) => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === value}
          className="k-tap"
          onClick={() => onChange(tab)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
