const cardGapPx = 8;
const edgePaddingPx = 8;

/** The id under which `CardLayout` stores the divider below the top group, next to the ids of the cards. */
export const dividerBelowTopGroupId = "line";

export interface CardPixelPosition {
  top: number;
  left: number;
}

interface LayoutSizes {
  /** Width of the list in pixels. */
  listWidth: number;
  /** Minimum width of a card in pixels. */
  minCardWidth: number;
  getHeight(id: string): number;
}

/**
 * Computes the positions of the cards in a `CardGrid`. Cards are distributed from left to right to as many columns as
 * fit. Each column stacks its cards directly below each other, so an opened card moves only the cards of its own
 * column. The first `topGroupSize` cards form a group of their own above a divider; null means no divider.
 */
export class CardLayout {
  readonly cardIds: readonly string[];
  readonly cardWidth: number;
  readonly totalHeight: number;
  /** Distance of the divider from the top of the list, or null without a divider. */
  readonly dividerTop: number | null;
  private readonly _columnCount: number;
  private readonly _topGroupSize: number;
  private readonly _topByCardIndex: number[] = [];
  /** Where each card ends, including the gap below it. */
  private readonly _bottomWithGapByCardIndex: number[] = [];
  private _indexById: ReadonlyMap<string, number> | undefined;

  constructor(ids: readonly string[], sizes: LayoutSizes, topGroupSize: number | null = null) {
    this.cardIds = ids;
    this._topGroupSize = topGroupSize ?? 0;
    const availableWidth = sizes.listWidth - 2 * edgePaddingPx + cardGapPx;
    this._columnCount = Math.max(1, Math.floor(availableWidth / (sizes.minCardWidth + cardGapPx)));
    this.cardWidth = availableWidth / this._columnCount - cardGapPx;
    const topGroupBottom = this._positionCards(0, this._topGroupSize, 0, sizes);
    this.dividerTop = topGroupSize === null ? null : topGroupBottom;
    const otherCardsTop =
      topGroupSize === null ? 0 : topGroupBottom + sizes.getHeight(dividerBelowTopGroupId) + cardGapPx;
    this.totalHeight = this._positionCards(this._topGroupSize, ids.length, otherCardsTop, sizes);
  }

  /**
   * Positions the cards from index `startIndex` up to, but not including, `endIndex`. The first row begins `startTop`
   * pixels from the top of the list. Returns where the longest column ends.
   */
  private _positionCards(startIndex: number, endIndex: number, startTop: number, { getHeight }: LayoutSizes): number {
    const columnEnds = new Array<number>(this._columnCount).fill(startTop);
    for (let index = startIndex; index < endIndex; index++) {
      const column = (index - startIndex) % this._columnCount;
      const top = columnEnds[column]!;
      this._topByCardIndex.push(top);
      columnEnds[column] = top + getHeight(this.cardIds[index]!) + cardGapPx;
      this._bottomWithGapByCardIndex.push(columnEnds[column]);
    }
    return Math.max(...columnEnds);
  }

  getPositionByIndex(index: number): CardPixelPosition {
    return {
      top: this._topByCardIndex[index]!,
      left: edgePaddingPx + this._getColumnIndex(index) * (this.cardWidth + cardGapPx),
    };
  }
  private _getColumnIndex(index: number) {
    return (index < this._topGroupSize ? index : index - this._topGroupSize) % this._columnCount;
  }

  /** Returns the position of a card or of the divider, or undefined if the list doesn't have this id. */
  getCardOrDividerPosition(id: string): CardPixelPosition | undefined {
    if (id === dividerBelowTopGroupId) return this.dividerTop === null ? undefined : { top: this.dividerTop, left: 0 };
    this._indexById ??= new Map(this.cardIds.map((one, index) => [one, index]));
    const index = this._indexById.get(id);
    return index === undefined ? undefined : this.getPositionByIndex(index);
  }

  /** Returns the indexes of the cards that overlap this vertical range. */
  findCardIndexesOverlappingRange(from: number, to: number): number[] {
    const overlappingIndexes: number[] = [];
    // Number of consecutive cards below the range. Once each column has one, all further cards are below the range,
    // too, and the loop ends.
    let columnsBelowRange = 0;
    for (let index = 0; index < this._topByCardIndex.length && columnsBelowRange < this._columnCount; index++) {
      columnsBelowRange = this._topByCardIndex[index]! < to ? 0 : columnsBelowRange + 1;
      if (columnsBelowRange === 0 && this._bottomWithGapByCardIndex[index]! > from) overlappingIndexes.push(index);
    }
    return overlappingIndexes;
  }

  /** Returns for each column the card at this distance in px from the top of the list, or the last card above it. */
  findIdsAtOffset(offset: number): string[] {
    const idByColumn = new Map<number, string>();
    for (let index = 0; index < this._topByCardIndex.length; index++) {
      if (this._topByCardIndex[index]! <= offset) idByColumn.set(this._getColumnIndex(index), this.cardIds[index]!);
    }
    return [...idByColumn.values()];
  }
}

/** Returns the most frequent value and how often it occurs. */
export function findMostCommonWithCount(values: Iterable<number>): [value: number, count: number] {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
}

/**
 * Returns by how many pixels the list has to scroll after a new layout, so that the visible cards stay in place.
 * `scrollOffset` is the scroll position before that.
 */
export function getScrollShift(
  formerLayout: CardLayout,
  newLayout: CardLayout,
  scrollOffset: number,
  visibleHeight: number,
): number {
  // Doesn't scroll at the top of the list, where the user wants to see the new first cards.
  if (scrollOffset <= 0) return 0;
  const getShifts = (ids: readonly string[]) =>
    ids.flatMap((id) => {
      const newPosition = newLayout.getCardOrDividerPosition(id);
      return newPosition ? newPosition.top - formerLayout.getCardOrDividerPosition(id)!.top : [];
    });
  const findCommonShift = (ids: readonly string[]) => {
    const allShifts = getShifts(ids);
    const [shift, count] = findMostCommonWithCount(allShifts);
    // Keeps the scroll position unless most of the cards have moved by the same distance.
    return count * 2 > allShifts.length ? shift : 0;
  };
  // Keeps the card at the top edge of the screen in place after a card was opened or closed.
  if (formerLayout.cardIds === newLayout.cardIds) return findCommonShift(formerLayout.findIdsAtOffset(scrollOffset));
  const isTopVisible = (top: number) => top >= scrollOffset && top < scrollOffset + visibleHeight;
  if (formerLayout.dividerTop !== null && isTopVisible(formerLayout.dividerTop))
    return findCommonShift([dividerBelowTopGroupId]);
  const visibleIndexes = formerLayout
    .findCardIndexesOverlappingRange(scrollOffset, scrollOffset + visibleHeight)
    .filter((index) => isTopVisible(formerLayout.getPositionByIndex(index).top));
  return findCommonShift(visibleIndexes.map((index) => formerLayout.cardIds[index]!));
}
