/** One rem in pixels: more than 16 for players who like their text large. */
export const pixelsInRem = (): number => Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
