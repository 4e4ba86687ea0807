/** Pixels. The tab strip lies over the pages, which keep room for it. */
export const stripHeight = 40;
/** The page's own bar in the bottom-bar style. */
export const lowBarHeight = 38;
