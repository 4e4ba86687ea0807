import { pixelsInRem } from "../../utils/rem.ts";

/** From which width of the page on, in rem, there are so many columns. */
const widths = [0, 40, 56.25];
const gap = 8;

export const columnsIn = (width: number): number => widths.filter((from) => width >= from * pixelsInRem()).length;

/**
 * The cards in the player's order, each in the column that is the shortest so far. Their heights are what they usually
 * are: what a card gets to show later, or a fold, moves none into another column.
 */
export function inColumns(cards: readonly string[], count: number, heightOf: (card: string) => number): string[][] {
  const columns = Array.from({ length: count }, () => ({ height: 0, cards: [] as string[] }));
  for (const card of cards) {
    const shortest = columns.reduce((least, column) => (column.height < least.height ? column : least));
    shortest.cards.push(card);
    shortest.height += heightOf(card) + gap;
  }
  return columns.map((column) => column.cards);
}
