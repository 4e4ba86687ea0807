import { getRemPixels } from "../../utils/rem.ts";

/** Minimum page width in rem for one, two and three columns. */
const minPageWidthsRem = [0, 40, 56.25];
const cardGapPx = 8;

export const getColumnCount = (pageWidth: number): number =>
  minPageWidthsRem.filter((minWidth) => pageWidth >= minWidth * getRemPixels()).length;

/**
 * Adds each card to the shortest column, in the user's order. Uses estimated heights, so that cards don't change
 * columns when they load, open or collapse.
 */
export function distributeCards(
  cardNames: readonly string[],
  columnCount: number,
  getCardHeight: (card: string) => number,
): string[][] {
  const columns = Array.from({ length: columnCount }, () => ({ height: 0, cards: [] as string[] }));
  for (const cardName of cardNames) {
    const shortestColumn = columns.reduce((least, column) => (column.height < least.height ? column : least));
    shortestColumn.cards.push(cardName);
    shortestColumn.height += getCardHeight(cardName) + cardGapPx;
  }
  return columns.map((column) => column.cards);
}
