import { isResultOfUserAction } from "./last_action.ts";
import { getLayoutPartSelector } from "./layout_parts.ts";
import { minNoticeMs } from "./pause.ts";

/** Elements that may appear or move while the user looks: cards of lists and of the dashboard, dialogs and messages. */
const cardAndDialogSelector = `${getLayoutPartSelector("movingItems")} > *, ${getLayoutPartSelector("movingItem")}, .MuiModal-root`;
const scrollerSelector = getLayoutPartSelector("scroller");
/** Returns the card, dialog or message that contains this element. */
export const findContainingCardOrDialog = (element: Element) => element.closest(cardAndDialogSelector);

/** How long a card ignores taps after its movement. */
const movedCardTapBlockMs = 250;
/** Duration of the animation that moves a card to its new place. */
const cardAnimationMs = 200;
/** Movements up to this many pixels don't count. */
const maxIgnoredDistance = 8;

interface LayoutPosition {
  x: number;
  y: number;
}

/**
 * Returns an element's position in the layout, without scrolling and animations. `positionCache` caches the positions
 * of parent elements.
 */
function getLayoutPosition(item: HTMLElement, positionCache: Map<Element, LayoutPosition>): LayoutPosition {
  const offsetParent = item.offsetParent;
  let parentPosition = offsetParent ? positionCache.get(offsetParent) : { x: 0, y: 0 };
  if (!parentPosition) {
    parentPosition = getLayoutPosition(offsetParent as HTMLElement, positionCache);
    positionCache.set(offsetParent!, parentPosition);
  }
  return { x: parentPosition.x + item.offsetLeft, y: parentPosition.y + item.offsetTop };
}

function isOnScreen(item: HTMLElement): boolean {
  const { top, bottom } = item.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/** Lists that keep their order while the user touches them. Changes inside such a list never block taps. */
const listsWithoutTapBlocking = new Set<Element>();
let blockTapsOnMovedItems = () => {};

export const stopBlockingTapsInList = (list: Element) => void listsWithoutTapBlocking.add(list);
/** Lets changes inside this list block taps again. Must be called before the order of the list changes. */
export function resumeTapBlockingBeforeReordering(list: Element) {
  if (listsWithoutTapBlocking.has(list)) blockTapsOnMovedItems();
  listsWithoutTapBlocking.delete(list);
}

/** The card that the user expects to leave its place. */
let cardExpectedToLeave: Element | null = null;
/**
 * Call this when the user starts something that lets the card around `element` leave its place, such as a fight. The
 * card that then takes the place accepts taps at once, because it is the one that the user wants next.
 */
export function expectCardToLeave(element: Element) {
  cardExpectedToLeave = findContainingCardOrDialog(element);
}

/**
 * Blocks taps for a moment on elements that have appeared or moved under the finger by themselves: the user meant to
 * tap what was there before. Blocked elements get the attribute `data-new`, for which the styles disable taps.
 */
export function startBlockingTapsOnMovedItems() {
  let layoutPositions = new Map<Element, LayoutPosition>();
  const scrollPositions = new WeakMap<Element, number>();
  const unblockTimers = new WeakMap<Element, ReturnType<typeof setTimeout>>();
  let isCheckScheduled = false;
  let isUserAction = false;

  const blockTapsOnItem = (item: HTMLElement) => {
    const listBlockMs = item.getAnimations().length > 0 ? cardAnimationMs + movedCardTapBlockMs : movedCardTapBlockMs;
    const ms = item.closest(scrollerSelector) ? listBlockMs : minNoticeMs;
    clearTimeout(unblockTimers.get(item));
    item.dataset.new = "";
    const unblock = () => delete item.dataset.new;
    // Starts the time in the next frame, because a busy device shows the movement late.
    requestAnimationFrame(() => unblockTimers.set(item, setTimeout(unblock, ms)));
  };
  const checkItems = () => {
    const previousPositions = layoutPositions;
    layoutPositions = new Map();
    const positionCache = new Map<Element, LayoutPosition>();
    const movedItems: HTMLElement[] = [];
    const scrollDistances = new Map<Element, number>();
    for (const list of document.querySelectorAll(scrollerSelector)) {
      scrollDistances.set(list, list.scrollTop - (scrollPositions.get(list) ?? 0));
      scrollPositions.set(list, list.scrollTop);
    }
    const hasAppearedOrMoved = (item: HTMLElement, { x, y }: LayoutPosition) => {
      const oldPosition = previousPositions.get(item);
      const containingList = item.closest(scrollerSelector);
      if (containingList && listsWithoutTapBlocking.has(containingList)) return false;
      if (!oldPosition) return isOnScreen(item);
      if (!containingList) return false;
      const [right, down] = [x - oldPosition.x, y - oldPosition.y];
      // Vertical movement on the screen. An element that moved exactly as far as the list scrolled has kept its place.
      const visibleShift = down - (scrollDistances.get(containingList) ?? 0);
      return (
        Math.abs(right) > maxIgnoredDistance ||
        (Math.abs(down) > maxIgnoredDistance && Math.abs(visibleShift) > maxIgnoredDistance)
      );
    };
    for (const item of document.querySelectorAll<HTMLElement>(cardAndDialogSelector)) {
      const isVisible = item.offsetWidth > 0;
      // Keeps the last known position of an element that is hidden behind the browser or another section, so that its
      // taps aren't blocked when the user returns.
      const layoutPosition = isVisible ? getLayoutPosition(item, positionCache) : previousPositions.get(item);
      if (layoutPosition) layoutPositions.set(item, layoutPosition);
      if (layoutPosition && isVisible && !isUserAction && hasAppearedOrMoved(item, layoutPosition))
        movedItems.push(item);
    }
    const freedPosition = cardExpectedToLeave && previousPositions.get(cardExpectedToLeave);
    const hasTakenFreedPlace = (item: HTMLElement) => {
      const { x, y } = layoutPositions.get(item)!;
      return freedPosition && Math.hypot(x - freedPosition.x, y - freedPosition.y) <= maxIgnoredDistance;
    };
    for (const item of movedItems) {
      // Puts the next card into the freed place at once, without an animation that a tap there could miss.
      if (hasTakenFreedPlace(item)) {
        for (const animation of item.getAnimations()) animation.finish();
        // The fought player may only have moved down the list. Their new place is like any other.
        cardExpectedToLeave = null;
      } else blockTapsOnItem(item);
    }
    isCheckScheduled = false;
    isUserAction = false;
  };
  blockTapsOnMovedItems = checkItems;
  /**
   * Whether a change of the document can't move anything. Skips the measuring for texts that keep their length, such as
   * clocks, and for lists that the user is touching.
   */
  const canIgnoreMutation = ({ target, oldValue }: MutationRecord) =>
    (target instanceof Text && target.length === oldValue?.length) ||
    [...listsWithoutTapBlocking].some((list) => list.contains(target));
  const documentObserver = new MutationObserver((records) => {
    if (records.every(canIgnoreMutation)) return;
    isUserAction ||= isResultOfUserAction();
    if (!isCheckScheduled) requestAnimationFrame(checkItems);
    isCheckScheduled = true;
  });
  const attributeFilter = ["style", "class", "hidden"];
  documentObserver.observe(document.body, {
    subtree: true,
    childList: true,
    characterDataOldValue: true,
    attributeFilter,
  });
  const saveScrollPosition = ({ target }: Event) => {
    // Ignores scrolling while a check is scheduled. This scrolling may keep the elements in place, and the check has to
    // take it into account.
    if (!isCheckScheduled && target instanceof Element) scrollPositions.set(target, target.scrollTop);
  };
  document.addEventListener("scroll", saveScrollPosition, { capture: true, passive: true });
}
