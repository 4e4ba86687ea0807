import type { PictureNews } from "../../../platform/picture_wire.ts";

type Selection = NonNullable<Extract<PictureNews, { is: "selection" }>["selection"]>;

/** Above the first line there is room for the menu and its distance from the text. */
const above = 54;
/** Below the last one lie the handles. */
const below = 30;

/**
 * Where the menu for selected text stands: above it or, at the upper edge, below, and never beyond the picture. All of a
 * page is selected far past its lower end. Sideways it goes with the text as far as its own width allows.
 */
export function menuPlace({ start, end }: Selection, room: { width: number; height: number }) {
  const middle = (start.x + end.x) / 2;
  const part = `${Math.min(Math.max(middle / room.width, 0), 1) * 100}%`;
  const top = start.y > 60 ? start.y - above : Math.min(end.y + end.height + below, room.height - above);
  return { left: part, top, transform: `translateX(-${part})` };
}
