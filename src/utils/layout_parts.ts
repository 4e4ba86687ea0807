/**
 * Names for elements that the protection against accidental taps and the toasts look up in the document. Views mark
 * such elements with `getLayoutPartAttribute`; CSS classes would break the lookup when renamed.
 */
type LayoutPartName =
  /** The element that scrolls a page's content. */
  | "scroller"
  /** A card, message or cover that may appear or move without an action of the user. */
  | "movingItem"
  /** A list in which every child is a `movingItem`. */
  | "movingItems"
  | "titleBar"
  /** The browser's title, which is a button in its title bar. */
  | "browserTitle"
  | "sheet"
  /** Buttons that no toast may cover. */
  | "uncoveredButtons"
  | "bottomNotice";

/** Returns the attribute that marks an element: `<main {...getLayoutPartAttribute("scroller")}>`. */
export const getLayoutPartAttribute = (part: LayoutPartName) => ({ "data-layout-part": part });
/** Returns the selector for all elements marked with `part`. */
export const getLayoutPartSelector = (part: LayoutPartName) => `[data-layout-part="${part}"]`;
