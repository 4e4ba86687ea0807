/*
 * Draws the rows of the shortcuts page: a plain row with an icon, a name and room for buttons, and
 * a version for active shortcuts that wraps it with swiping and sorting. The swipe hook reports
 * the finger's movement, while the side that stays open is kept in the page's state. Removing and
 * editing are handed on to that state as well.
 */
import { mdiPencil, mdiTrashCanOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { CSSProperties, HTMLAttributes, ReactNode } from "react";
import type { Shortcut } from "../../models/shortcuts/shortcut.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { type UncoveredCardSide, useCardSwipe } from "../../widgets/common/use_card_swipe.ts";
import { ShortcutIcon } from "../../widgets/shortcuts/shortcut_icon.tsx";
import { getShortcutReactKey } from "../../widgets/shortcuts/shortcut_react_key.ts";
import type { ShortcutsPageState } from "./shortcuts_page_state.ts";

interface ShortcutRowProps extends Pick<Shortcut, "iconUrl" | "color" | "name"> {
  /** 32-bit ARGB; null or undefined for the colour of the text beside the icon. */
  iconColor?: number | null;
  /** Buttons at the right end of the row. */
  children: ReactNode;
  /**
   * Passed only by active rows; without them the row doesn't react to swipes.
   */
  swipeHandlers?: HTMLAttributes<HTMLElement>;
}

export function ShortcutRow({ iconUrl, iconColor, color, name, children, swipeHandlers }: ShortcutRowProps) {
  // The cast is needed because React's style type has no custom CSS properties.
  const edgeColorStyle = { "--edge": toCssColor(color) } as CSSProperties;
  return (
    <div className="s-row k-opt" style={edgeColorStyle} {...swipeHandlers}>
      <span>
        <ShortcutIcon iconUrl={iconUrl} color={iconColor} />
        <span>{name}</span>
      </span>
      {children}
    </div>
  );
}

interface ActiveShortcutRowProps {
  state: ShortcutsPageState;
  shortcut: Shortcut;
}

/** Row of an active shortcut. Swiping uncovers its Remove or Edit button; a long press moves it. */
export const ActiveShortcutRow = observer(({ state, shortcut }: ActiveShortcutRowProps) => {
  const { row, handle, isDragging } = useSortableRow(getShortcutReactKey(shortcut), shortcut.name);
  // The page state holds one shortcut and side for the whole list, so opening another row closes
  // this one.
  const openSide = state.swipedShortcutAndSide?.shortcut === shortcut ? state.swipedShortcutAndSide.side : null;
  const setOpenSide = (side: UncoveredCardSide | null) => state.setSwipedShortcut(shortcut, side);
  const { shift, handlers } = useCardSwipe({
    openSide,
    onOpenSideChange: setOpenSide,
    // A tap closes an open row and does nothing on a closed one.
    onTap: () => openSide && setOpenSide(null),
    isDisabled: isDragging,
  });
  // Used only when no swipe is in progress, that is, while shift is null. A row open at "start"
  // rests a quarter of its width to the right; during a swipe the exact pixels from the hook apply
  // instead.
  const restingOffset = openSide === null ? "0px" : openSide === "start" ? "25%" : "-25%";
  const rowStyle = { ...row.style, "--dx": shift === null ? restingOffset : `${shift}px` } as CSSProperties;
  // A button counts as covered only while the row is closed and still. The release of the Tab key
  // arrives at the button that has just received focus, so moving there by keyboard opens its side
  // and makes it visible.
  const renderAction = (side: UncoveredCardSide, label: string, path: string, onTap: (shortcut: Shortcut) => void) => (
    <button
      type="button"
      className={`k-tap s-act ${side} ${openSide === null && shift === null ? "covered" : ""}`}
      aria-label={`${label} ${shortcut.name}`}
      title={label}
      onKeyUp={({ key }) => key === "Tab" && state.setSwipedShortcut(shortcut, side)}
      onClick={() => onTap(shortcut)}
    >
      <Icon path={path} size="l" />
    </button>
  );
  return (
    <div {...row} className={`s-swipe ${shift === null ? "still" : ""}`} style={rowStyle}>
      {renderAction("start", "Remove", mdiTrashCanOutline, state.removeShortcut)}
      {renderAction("end", "Edit", mdiPencil, state.openEditDialog)}
      <ShortcutRow {...shortcut} swipeHandlers={handlers}>
        {handle}
      </ShortcutRow>
    </div>
  );
});
