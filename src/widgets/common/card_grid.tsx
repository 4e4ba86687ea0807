import "./card_grid.css";
import {
  type ReactNode,
  useCallback,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { getRemPixels } from "../../utils/rem.ts";
import { CardLayout, dividerBelowTopGroupId, findMostCommonWithCount, getScrollShift } from "./card_layout.ts";
import { useStableWhileTouched } from "./use_stable_while_touched.ts";

/**
 * Cards are drawn up to `renderMarginPx` pixels above and below the screen. Scrolling updates the drawn range in steps
 * of `renderRangeStepPx` pixels.
 */
const renderMarginPx = 400;
const renderRangeStepPx = 200;
const moveAnimationMs = 200;

interface Props<T> {
  scroller: HTMLElement;
  items: readonly T[];
  getId(item: T): string | number;
  /** The first `count` items stand in a group of their own, with a divider below them. */
  topGroup?: { count: number; divider: ReactNode };
  /** Minimum width of a card in rem, so that large text gets wider cards. */
  minCardWidthRem?: number;
  children(item: T, index: number): ReactNode;
}

/**
 * Shows a long list of cards, such as targets or war members, and draws only those near the screen.
 *
 * Cards can open in place (`ExpandableCard`). The page stores which cards are open, because a card that scrolls out of
 * sight is unmounted. When cards change their height or order above the screen, the scroll position is corrected so
 * that the visible cards stay where they are. While the user touches or scrolls the list, a new order waits
 * (`useStableWhileTouched`). Cards that change their place glide to the new one. The page's `footer` is usually a
 * `FilterBarWithSheet` (`src/widgets/list_sheet/`).
 */
export function CardGrid<T>({
  scroller,
  items: latestItems,
  getId,
  topGroup,
  minCardWidthRem = 22,
  children,
}: Props<T>) {
  const listRef = useRef<HTMLDivElement>(null);
  const resizeObserver = useRef<ResizeObserver>(null);
  const [sizes] = useState(() => new CardSizes(scroller));
  const [measurementCount, requestLayout] = useReducer((count: number) => count + 1, 0);
  /** The part of the list near the screen, in pixels from the top of the list, rounded to `renderRangeStepPx`. */
  const [drawnRange, setDrawnRange] = useState({ from: 0, to: renderRangeStepPx });
  const scrollOffset = useRef(0);
  const stableOrder = useStableWhileTouched(scroller, { items: latestItems, topGroupSize: topGroup?.count });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the result of getId never changes for an item
  const items = useMemo(() => {
    if (stableOrder.items === latestItems) return latestItems;
    const latestById = new Map(latestItems.map((item) => [getId(item), item]));
    return stableOrder.items.map((item) => latestById.get(getId(item)) ?? item);
  }, [stableOrder.items, latestItems]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the result of getId never changes for an item
  const ids = useMemo(() => items.map((item) => String(getId(item))), [items]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each measurement may have changed the sizes
  const layout = useMemo(() => {
    const { listWidth: width, remPx, getHeight } = sizes;
    return new CardLayout(
      ids,
      { listWidth: width, minCardWidth: minCardWidthRem * remPx, getHeight },
      stableOrder.topGroupSize,
    );
  }, [ids, stableOrder.topGroupSize, sizes, measurementCount, minCardWidthRem]);
  const lastLayout = useRef<CardLayout>(null);

  // Draws the cards on the screen first, and the hidden ones around it in a second, deferred render.
  const isFirstRenderOfLayout = useDeferredValue(layout, null) !== layout;
  const drawnIds = useRef<ReadonlySet<string>>(new Set());
  let cardIndexes = layout.findCardIndexesOverlappingRange(
    drawnRange.from - renderMarginPx,
    drawnRange.to + renderMarginPx,
  );
  if (isFirstRenderOfLayout) {
    // Draws only the first card until a card has been measured. Its height shows how many cards fit.
    const height = sizes.hasMeasuredCards ? scroller.clientHeight : 1;
    const visibleIndexes = new Set(
      layout.findCardIndexesOverlappingRange(scrollOffset.current, scrollOffset.current + height),
    );
    cardIndexes = cardIndexes.filter((index) => visibleIndexes.has(index) || drawnIds.current.has(ids[index]!));
  }

  const updateDrawnRange = useCallback(() => {
    // Skips the update while the list is hidden behind another page and has no size.
    if (scroller.clientHeight === 0) return;
    scrollOffset.current = scroller.getBoundingClientRect().top - listRef.current!.getBoundingClientRect().top;
    const from = Math.floor(scrollOffset.current / renderRangeStepPx) * renderRangeStepPx;
    const to = Math.ceil((scrollOffset.current + scroller.clientHeight) / renderRangeStepPx) * renderRangeStepPx;
    setDrawnRange((current) => (current.from === from && current.to === to ? current : { from, to }));
  }, [scroller]);

  useLayoutEffect(() => {
    const list = listRef.current!;
    const sizeObserver = new ResizeObserver(() => {
      if (sizes.measureCardsAndCheckChange(list)) requestLayout();
      updateDrawnRange();
    });
    resizeObserver.current = sizeObserver;
    sizeObserver.observe(scroller);
    sizeObserver.observe(list);
    scroller.addEventListener("scroll", updateDrawnRange, { passive: true });
    updateDrawnRange();
    return () => {
      scroller.removeEventListener("scroll", updateDrawnRange);
      sizeObserver.disconnect();
    };
  }, [scroller, updateDrawnRange, sizes]);

  useLayoutEffect(() => {
    const list = listRef.current!;
    for (const card of list.children) resizeObserver.current?.observe(card);
    drawnIds.current = new Set(findRenderedCardsAndDivider(list).map(({ dataset }) => dataset.id!));
    if (sizes.measureCardsAndCheckChange(list)) {
      // Requests a new layout, because the cards were laid out with outdated heights. React renders them again before
      // the browser paints.
      requestLayout();
      return;
    }
    const formerLayout = lastLayout.current;
    lastLayout.current = layout;
    if (!formerLayout || formerLayout === layout) return;
    const scrollShift = getScrollShift(formerLayout, layout, scrollOffset.current, scroller.clientHeight);
    if (scrollShift !== 0) {
      const currentOffset = scroller.getBoundingClientRect().top - list.getBoundingClientRect().top;
      scroller.scrollTop += scrollOffset.current + scrollShift - currentOffset;
      updateDrawnRange();
    }
    animateCardMoves(list, formerLayout, layout, scrollShift);
  });

  const renderedCards = cardIndexes.map((index) => (
    <div key={ids[index]} data-id={ids[index]} style={{ ...layout.getPositionByIndex(index), width: layout.cardWidth }}>
      {children(items[index]!, index)}
    </div>
  ));
  if (topGroup && layout.dividerTop !== null) {
    const divider = (
      <div key={dividerBelowTopGroupId} data-id={dividerBelowTopGroupId} style={{ top: layout.dividerTop }}>
        {topGroup.divider}
      </div>
    );
    // Puts the divider between the cards in the document, so that Tab and screen readers reach it in the visible order.
    renderedCards.splice(cardIndexes.filter((index) => index < stableOrder.topGroupSize!).length, 0, divider);
  }
  return (
    <div
      ref={listRef}
      className="k-lanes"
      {...getLayoutPartAttribute("movingItems")}
      style={{ height: layout.totalHeight }}
    >
      {renderedCards}
    </div>
  );
}

/** Returns the elements of the drawn cards and of the divider, in which `data-id` holds the item's id. */
const findRenderedCardsAndDivider = (list: HTMLElement) => [...(list.children as HTMLCollectionOf<HTMLElement>)];

/** Measures the list's width and the heights of the drawn cards. */
class CardSizes {
  listWidth: number;
  remPx = 16;
  /** The most common card height, used for cards that were never drawn. */
  private _typicalHeight = 134;
  private readonly _heights = new Map<string, number>();

  constructor(scroller: HTMLElement) {
    this.listWidth = scroller.clientWidth;
  }

  get hasMeasuredCards() {
    return this._heights.size > 0;
  }
  readonly getHeight = (id: string) => this._heights.get(id) ?? this._typicalHeight;

  /** Measures the drawn cards. Returns true if the layout has to be computed again. */
  measureCardsAndCheckChange(list: HTMLElement): boolean {
    const width = list.clientWidth;
    const rem = getRemPixels();
    if (width === 0) return false;
    if (width !== this.listWidth || rem !== this.remPx) {
      this.listWidth = width;
      this.remPx = rem;
      // Discards the stored heights, which depend on the width and the text size.
      this._heights.clear();
      return true;
    }
    let hasChanged = false;
    for (const card of findRenderedCardsAndDivider(list)) {
      const id = card.dataset.id!;
      const height = card.offsetHeight;
      if (height !== this.getHeight(id)) hasChanged = true;
      this._heights.set(id, height);
    }
    if (hasChanged) [this._typicalHeight] = findMostCommonWithCount(this._heights.values());
    return hasChanged;
  }
}

function animateCardMoves(list: HTMLElement, formerLayout: CardLayout, newLayout: CardLayout, scrollShift: number) {
  if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
  const cards = findRenderedCardsAndDivider(list);
  const cardMoves = cards.flatMap((card) => {
    const [from, to] = [formerLayout, newLayout].map((layout) => layout.getCardOrDividerPosition(card.dataset.id!));
    // Skips cards that come from more than a screen away.
    if (!from || !to || Math.abs(from.top + scrollShift - to.top) > window.innerHeight) return [];
    return [{ card, x: from.left - to.left, y: from.top + scrollShift - to.top }];
  });
  // Skips the animation if more than half of the cards are new, for example after a search.
  if (cardMoves.length * 2 < cards.length) return;
  for (const { card, x, y } of cardMoves) {
    if (x === 0 && y === 0) continue;
    const keyframes = [{ transform: `translate(${x}px, ${y}px)` }, { transform: "none" }];
    card.animate?.(keyframes, { duration: moveAnimationMs, easing: "ease-out" });
  }
}
