const gap = 8;
const edgePadding = 8;

/** The id under which `CardLayout` stores the divider below the top group, next to the ids of the cards. */
export const dividerId = "line";

export interface CardPosition {
  top: number;
  left: number;
}

interface LayoutSizes {
  /** Width of the list in pixels. */
  width: number;
  /** Minimum width of a card in pixels. */
  minCardWidth: number;
  getHeight(id: string): number;
}

/**
 * Computes the positions of the cards in a `CardGrid`. Cards are dealt out from left to right into as many columns as
 * fit. Each column stacks its cards without gaps, so an opened card moves only the cards of its own column. The first
 * `topGroupSize` cards form a group of their own above a divider; null means no divider.
 */
export class CardLayout {
  readonly ids: readonly string[];
  readonly cardWidth: number;
  readonly totalHeight: number;
  /** Distance of the divider from the top of the list, or null without a divider. */
  readonly dividerTop: number | null;
  private readonly _columnCount: number;
  private readonly _topGroupSize: number;
  private readonly _cardTops: number[] = [];
  private readonly _cardBottoms: number[] = [];
  private _indexById: ReadonlyMap<string, number> | undefined;

  constructor(ids: readonly string[], sizes: LayoutSizes, topGroupSize: number | null = null) {
    this.ids = ids;
    this._topGroupSize = topGroupSize ?? 0;
    const availableWidth = sizes.width - 2 * edgePadding + gap;
    this._columnCount = Math.max(1, Math.floor(availableWidth / (sizes.minCardWidth + gap)));
    this.cardWidth = availableWidth / this._columnCount - gap;
    const topGroupBottom = this._positionCards(0, this._topGroupSize, 0, sizes);
    this.dividerTop = topGroupSize === null ? null : topGroupBottom;
    const otherCardsTop = topGroupSize === null ? 0 : topGroupBottom + sizes.getHeight(dividerId) + gap;
    this.totalHeight = this._positionCards(this._topGroupSize, ids.length, otherCardsTop, sizes);
  }

  /**
   * Positions the cards from index `first` up to `end` below the height `from`. Returns where the longest column ends.
   */
  private _positionCards(first: number, end: number, from: number, { getHeight }: LayoutSizes): number {
    const columnEnds = new Array<number>(this._columnCount).fill(from);
    for (let index = first; index < end; index++) {
      const column = (index - first) % this._columnCount;
      const top = columnEnds[column]!;
      this._cardTops.push(top);
      columnEnds[column] = top + getHeight(this.ids[index]!) + gap;
      this._cardBottoms.push(columnEnds[column]);
    }
    return Math.max(...columnEnds);
  }

  positionAt(index: number): CardPosition {
    return { top: this._cardTops[index]!, left: edgePadding + this._getColumn(index) * (this.cardWidth + gap) };
  }
  private _getColumn(index: number) {
    return (index < this._topGroupSize ? index : index - this._topGroupSize) % this._columnCount;
  }

  /** Returns the position of a card or of the divider, or undefined if the list doesn't have this id. */
  getPosition(id: string): CardPosition | undefined {
    if (id === dividerId) return this.dividerTop === null ? undefined : { top: this.dividerTop, left: 0 };
    this._indexById ??= new Map(this.ids.map((one, index) => [one, index]));
    const index = this._indexById.get(id);
    return index === undefined ? undefined : this.positionAt(index);
  }

  /** Returns the indexes of the cards that overlap this vertical range. */
  findIndexesBetween(from: number, to: number): number[] {
    const found: number[] = [];
    // Once every column has a card below the range, all further cards are below it, too.
    let below = 0;
    for (let index = 0; index < this._cardTops.length && below < this._columnCount; index++) {
      below = this._cardTops[index]! < to ? 0 : below + 1;
      if (below === 0 && this._cardBottoms[index]! > from) found.push(index);
    }
    return found;
  }

  /** Returns for each column the card at this height, or the last card above it. */
  findIdsAtHeight(height: number): string[] {
    const found = new Map<number, string>();
    for (let index = 0; index < this._cardTops.length; index++) {
      if (this._cardTops[index]! <= height) found.set(this._getColumn(index), this.ids[index]!);
    }
    return [...found.values()];
  }
}

/** Returns the most frequent value and how often it occurs. */
export function findMostCommon(values: Iterable<number>): [value: number, count: number] {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
}

/**
 * Returns by how many pixels the list has to scroll after a new layout, so that the visible cards stay in place. `scrollOffset`
 * is the scroll position, `height` the visible height.
 */
export function getScrollShift(former: CardLayout, now: CardLayout, scrollOffset: number, height: number): number {
  // At the top of the list the user wants to see the new first cards.
  if (scrollOffset <= 0) return 0;
  const shifts = (ids: readonly string[]) =>
    ids.flatMap((id) => {
      const place = now.getPosition(id);
      return place ? place.top - former.getPosition(id)!.top : [];
    });
  const findCommonShift = (ids: readonly string[]) => {
    const all = shifts(ids);
    const [shift, count] = findMostCommon(all);
    // Without a common shift for most of the cards, the scroll position stays.
    return count * 2 > all.length ? shift : 0;
  };
  // The cards are the same, but one was opened or closed. The card at the top edge of the screen stays in place.
  if (former.ids === now.ids) return findCommonShift(former.findIdsAtHeight(scrollOffset));
  const isSeen = (top: number) => top >= scrollOffset && top < scrollOffset + height;
  if (former.dividerTop !== null && isSeen(former.dividerTop)) return findCommonShift([dividerId]);
  const seen = former
    .findIndexesBetween(scrollOffset, scrollOffset + height)
    .filter((index) => isSeen(former.positionAt(index).top));
  return findCommonShift(seen.map((index) => former.ids[index]!));
}
