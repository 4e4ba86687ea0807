import { cardOf } from "./cards/cards.ts";

const heightOf = (cards: readonly string[]) => cards.reduce((sum, name) => sum + (cardOf(name)?.height ?? 1), 0);

/**
 * The cards in three columns of about one height, in the player's order. It doesn't ask how high they are right now:
 * a card that grows must not push others into the next column.
 */
export function inColumns(order: readonly string[]): string[][] {
  let best = [[...order], [], []] as string[][];
  for (let first = 1; first < order.length; first++) {
    for (let second = first + 1; second <= order.length; second++) {
      const columns = [order.slice(0, first), order.slice(first, second), order.slice(second)];
      if (Math.max(...columns.map(heightOf)) < Math.max(...best.map(heightOf))) best = columns;
    }
  }
  return best;
}
