import SwipeableDrawer from "@mui/material/SwipeableDrawer";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import { find } from "../../config/registry.ts";
import { layoutPart } from "../../utils/layout_parts.ts";

interface Props {
  open: boolean;
  onClose(): void;
  /** Of the window's height; absent: as high as its content. */
  height?: string;
  /** It stands on the page's filter bar; the list above it stays in use. */
  onBar?: boolean;
  label: string;
  children: ReactNode;
}

/** From here on a sheet stands beside the list that it changes, which stays in use. */
const standsFrom = "(min-width: 1200px)";

const below = {
  maxHeight: "90%",
  maxWidth: 640,
  mx: "auto",
  borderBottom: 0,
  borderRadius: "16px 16px 0 0",
  // Phones without a button have a bar of their own there.
  pb: "var(--inset-bottom)",
};
const onTheBar = { ...below, pb: "0px", position: "relative", maxHeight: "60vh", pointerEvents: "auto" };
const beside = {
  top: "3.125rem",
  height: "auto",
  bottom: 0,
  width: 400,
  borderRadius: "16px 0 0 0",
  pointerEvents: "auto",
};
/** What it moves in, cut off at the bar, behind which it goes down. Scrolled on its way, it would stay out of place. */
const aboveBar = { position: "absolute", inset: "auto 0 100%", overflow: "clip", pointerEvents: "none" };

/** Messages give way when it has come or gone. With reduced motion it does so at once, and no transition ends. */
const tellStill = () => void document.dispatchEvent(new Event("transitionend"));

/** A sheet from the bottom edge, or at the right where there is room. `SheetTabs` go first in it. */
export const Sheet = observer(({ open, onClose, height, onBar = false, label, children }: Props) => {
  const isWide = useMediaQuery(standsFrom);
  // Beside the browser there is room for the list only.
  const stands = isWide && !(onBar && find("WebViewProvider")?.webViewSplitActive);
  const isOfPage = stands || onBar;
  // The sheet itself stays in the page; what is in it costs nothing while nobody sees it.
  const [isGone, setIsGone] = useState(!open);
  /** Its place in the page. It may be wanted as soon as it is there: opened before, it would lie outside the screen. */
  const [place, setPlace] = useState<HTMLElement | null>(null);
  const look = stands ? beside : onBar ? onTheBar : below;
  return (
    <div ref={setPlace} className="k-sheet" {...layoutPart("sheet")} data-stands={(stands && open) || undefined}>
      <SwipeableDrawer
        anchor={stands ? "right" : "bottom"}
        hideBackdrop={isOfPage}
        disableScrollLock
        disableEnforceFocus={isOfPage}
        // Beside the list it belongs to its page: it goes with that one, and the list stays in reach of every reader.
        ModalProps={{ container: isOfPage ? place : undefined }}
        sx={stands ? { pointerEvents: "none" } : onBar ? aboveBar : undefined}
        open={open && place !== null}
        onOpen={() => undefined}
        onClose={onClose}
        disableSwipeToOpen
        slotProps={{
          transition: {
            onEnter: () => setIsGone(false),
            onEntered: tellStill,
            onExited() {
              setIsGone(true);
              tellStill();
            },
          },
          paper: {
            "aria-label": label,
            ...(open && !stands && layoutPart("uncoveredButtons")),
            sx: { height, bgcolor: "role.second", border: 1, borderColor: "divider", ...look },
          },
        }}
      >
        {!stands && <i className="k-grip" aria-hidden="true" />}
        {(open || !isGone) && children}
      </SwipeableDrawer>
    </div>
  );
});

interface TabsProps<T extends string> {
  value: T;
  tabs: readonly (readonly [T, string])[];
  onChange(value: T): void;
}

export function SheetTabs<T extends string>({ value, tabs, onChange }: TabsProps<T>) {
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
