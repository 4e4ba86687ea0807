import { mdiPencil, mdiTrashCanOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { CSSProperties, HTMLAttributes, ReactNode } from "react";
import type { Shortcut } from "../../models/shortcuts/shortcut.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { type SwipeSide, useCardSwipe } from "../../widgets/common/use_card_swipe.ts";
import { ShortcutIcon } from "../../widgets/shortcuts/shortcut_icon.tsx";
import { getShortcutId } from "../../widgets/shortcuts/shortcut_id.ts";
import type { ShortcutsPageState } from "./shortcuts_page_state.ts";

interface RowProps extends Pick<Shortcut, "iconUrl" | "color" | "name"> {
  iconColor?: number | null;
  /** At the right end. */
  children: ReactNode;
  handlers?: HTMLAttributes<HTMLElement>;
}

export function ShortcutRow({ iconUrl, iconColor, color, name, children, handlers }: RowProps) {
  const style = { "--edge": toCssColor(color) } as CSSProperties;
  return (
    <div className="s-row k-opt" style={style} {...handlers}>
      <span>
        <ShortcutIcon iconUrl={iconUrl} color={iconColor} />
        <span>{name}</span>
      </span>
      {children}
    </div>
  );
}

interface ActiveProps {
  state: ShortcutsPageState;
  shortcut: Shortcut;
}

/** One of the player's own: pushed aside it can be removed or edited, held it can be moved. */
export const ActiveShortcutRow = observer(({ state, shortcut }: ActiveProps) => {
  const { row, handle, isDragging } = useSortableRow(getShortcutId(shortcut), shortcut.name);
  const open = state.uncovered?.shortcut === shortcut ? state.uncovered.side : null;
  const uncover = (side: SwipeSide | null) => state.uncover(shortcut, side);
  const { shift, handlers } = useCardSwipe({
    open,
    onOpen: uncover,
    onTap: () => open && uncover(null),
    isDisabled: isDragging,
  });
  const resting = open === null ? "0px" : open === "start" ? "25%" : "-25%";
  const style = { ...row.style, "--dx": shift === null ? resting : `${shift}px` } as CSSProperties;
  const action = (side: SwipeSide, label: string, path: string, run: (shortcut: Shortcut) => void) => (
    <button
      type="button"
      className={`k-tap s-act ${side} ${open === null && shift === null ? "covered" : ""}`}
      aria-label={`${label} ${shortcut.name}`}
      title={label}
      onKeyUp={({ key }) => key === "Tab" && state.uncover(shortcut, side)}
      onClick={() => run(shortcut)}
    >
      <Icon path={path} size="l" />
    </button>
  );
  return (
    <div {...row} className={`s-swipe ${shift === null ? "still" : ""}`} style={style}>
      {action("start", "Remove", mdiTrashCanOutline, state.remove)}
      {action("end", "Edit", mdiPencil, state.openEditDialog)}
      <ShortcutRow {...shortcut} handlers={handlers}>
        {handle}
      </ShortcutRow>
    </div>
  );
});
