import { getRemPixels } from "../../utils/rem.ts";

/** Minimum page width in rem for one, two and three columns. */
const minWidthsRem = [0, 40, 56.25];
const gapPx = 8;

export const getColumnCount = (width: number): number =>
  minWidthsRem.filter((from) => width >= from * getRemPixels()).length;

/**
 * Adds each card to the shortest column, in the player's order. Uses estimated heights, so that cards don't change
 * columns when they load, open or collapse.
 */
export function distributeCards(
  cards: readonly string[],
  count: number,
  getHeight: (card: string) => number,
): string[][] {
  const columns = Array.from({ length: count }, () => ({ height: 0, cards: [] as string[] }));
  for (const card of cards) {
    const shortest = columns.reduce((least, column) => (column.height < least.height ? column : least));
    shortest.cards.push(card);
    shortest.height += getHeight(card) + gapPx;
  }
  return columns.map((column) => column.cards);
}
