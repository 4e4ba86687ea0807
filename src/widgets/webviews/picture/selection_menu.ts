import type { LiveViewEvent } from "../../../platform/live_view_protocol.ts";

type Selection = NonNullable<Extract<LiveViewEvent, { is: "selection" }>["selection"]>;

/** Height of the menu plus the gap between the menu and the text below it, in pixels. */
const menuHeightWithGap = 54;
/** Height of the selection handles below the text, in pixels. */
const selectionHandleHeight = 30;

/**
 * Returns the position of the menu for selected text: above the text, or below it at the picture's upper edge. The menu
 * always stays inside the picture, even if the selection is longer than the screen.
 */
export function getMenuPositionStyle({ start, end }: Selection, pictureSize: { width: number; height: number }) {
  const selectionMiddle = (start.x + end.x) / 2;
  const leftPercent = `${Math.min(Math.max(selectionMiddle / pictureSize.width, 0), 1) * 100}%`;
  const top =
    start.y > 60
      ? start.y - menuHeightWithGap
      : Math.min(end.y + end.height + selectionHandleHeight, pictureSize.height - menuHeightWithGap);
  return { left: leftPercent, top, transform: `translateX(-${leftPercent})` };
}
