/** Returns the size of one rem in pixels: 16, or more for users with a larger font size. */
export const getRemPixels = (): number => Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
