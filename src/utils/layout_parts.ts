/**
 * Elements that the protection against mistaken taps and the toasts look for in the page. Views mark them with
 * `layoutPart`, so that a renamed style can't switch either of them off.
 */
type LayoutPart =
  /** Scrolls a page's content. */
  | "scroller"
  /** A card, message or cover that may appear or move without the player's doing. */
  | "movingItem"
  /** Every child is such an item. */
  | "movingItems"
  | "titleBar"
  /** The browser's title, a button of its title bar. */
  | "browserTitle"
  | "sheet"
  /** Buttons that no toast may cover. */
  | "uncoveredButtons"
  | "storageNotice";

/** The attribute for a view: `<main {...layoutPart("scroller")}>`. */
export const layoutPart = (part: LayoutPart) => ({ "data-layout-part": part });
/** The selector that finds all elements marked as this part. */
export const layoutPartSelector = (part: LayoutPart) => `[data-layout-part="${part}"]`;
