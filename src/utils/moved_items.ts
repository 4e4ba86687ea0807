import { isResultOfUserAction } from "./last_action.ts";
import { layoutPartSelector } from "./layout_parts.ts";

/** Elements that may appear or move while the user looks: cards of lists and of the dashboard, dialogs and messages. */
const itemSelector = `${layoutPartSelector("movingItems")} > *, ${layoutPartSelector("movingItem")}, .MuiModal-root`;
const listSelector = layoutPartSelector("scroller");
/** Returns the card, dialog or message that contains this element. */
export const findMovingItem = (part: Element) => part.closest(itemSelector);

/** A card that has stopped moving ignores taps for this long. */
const blockedCardMs = 250;
/** Duration of the animation that moves a card to its new place. */
const cardAnimationMs = 200;
/** A new dialog ignores taps for this long: it fades in, and the user has to notice it first. */
const blockedDialogMs = 400;
/** Movements up to this many pixels don't count. */
const maxIgnoredDistance = 8;

interface Position {
  x: number;
  y: number;
}

/**
 * Returns an element's position in the layout, without scrolling and animations. `known` caches the positions of parent
 * elements.
 */
function getLayoutPosition(thing: HTMLElement, known: Map<Element, Position>): Position {
  const box = thing.offsetParent;
  let from = box ? known.get(box) : { x: 0, y: 0 };
  if (!from) {
    from = getLayoutPosition(box as HTMLElement, known);
    known.set(box!, from);
  }
  return { x: from.x + thing.offsetLeft, y: from.y + thing.offsetTop };
}

function isOnScreen(thing: HTMLElement): boolean {
  const { top, bottom } = thing.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/** Lists that keep their order while the user touches them. Changes inside such a list never block taps. */
const touchedLists = new Set<Element>();
let checkMovedItems = () => {};

export const addTouchedList = (list: Element) => void touchedLists.add(list);
/** Must be called before the order of the list changes. */
export function removeTouchedList(list: Element) {
  if (touchedLists.has(list)) checkMovedItems();
  touchedLists.delete(list);
}

/**
 * Blocks taps for a moment on elements that have appeared or moved under the finger by themselves: the user meant to
 * tap what was there before. Blocked elements get the attribute `data-new`, for which the styles disable taps.
 */
export function blockTapsOnMovedItems() {
  let places = new Map<Element, Position>();
  const scrolled = new WeakMap<Element, number>();
  const until = new WeakMap<Element, number>();
  let isToLook = false;
  let isOwn = false;

  const hold = (thing: HTMLElement) => {
    const restMs = thing.getAnimations().length > 0 ? cardAnimationMs + blockedCardMs : blockedCardMs;
    const ms = thing.closest(listSelector) ? restMs : blockedDialogMs;
    until.set(thing, performance.now() + ms);
    thing.dataset.new = "";
    const free = () => performance.now() >= until.get(thing)! && delete thing.dataset.new;
    // A timer may fire slightly early.
    setTimeout(free, ms + 1);
  };
  const look = () => {
    const before = places;
    places = new Map();
    const boxes = new Map<Element, Position>();
    const late: HTMLElement[] = [];
    const scrolledBy = new Map<Element, number>();
    for (const list of document.querySelectorAll(listSelector)) {
      scrolledBy.set(list, list.scrollTop - (scrolled.get(list) ?? 0));
      scrolled.set(list, list.scrollTop);
    }
    const isNew = (thing: HTMLElement, { x, y }: Position) => {
      const former = before.get(thing);
      const list = thing.closest(listSelector);
      if (list && touchedLists.has(list)) return false;
      if (!former) return isOnScreen(thing);
      if (!list) return false;
      const [right, down] = [x - former.x, y - former.y];
      // An element that moved exactly as far as the list scrolled has kept its place on the screen.
      const seen = down - (scrolledBy.get(list) ?? 0);
      return (
        Math.abs(right) > maxIgnoredDistance ||
        (Math.abs(down) > maxIgnoredDistance && Math.abs(seen) > maxIgnoredDistance)
      );
    };
    for (const thing of document.querySelectorAll<HTMLElement>(itemSelector)) {
      const isSeen = thing.offsetWidth > 0;
      // An element that is hidden behind the browser or another section keeps its last known position, so that it isn't
      // blocked when the user returns.
      const place = isSeen ? getLayoutPosition(thing, boxes) : before.get(thing);
      if (place) places.set(thing, place);
      if (place && isSeen && !isOwn && isNew(thing, place)) late.push(thing);
    }
    for (const thing of late) hold(thing);
    isToLook = false;
    isOwn = false;
  };
  checkMovedItems = look;
  /**
   * Whether a change of the document can't move anything. Skips the measuring for texts that keep their length, such as
   * clocks, and for lists that the user is touching.
   */
  const movesNothing = ({ target, oldValue }: MutationRecord) =>
    (target instanceof Text && target.length === oldValue?.length) ||
    [...touchedLists].some((list) => list.contains(target));
  const changes = new MutationObserver((records) => {
    if (records.every(movesNothing)) return;
    isOwn ||= isResultOfUserAction();
    if (!isToLook) requestAnimationFrame(look);
    isToLook = true;
  });
  const attributeFilter = ["style", "class", "hidden"];
  changes.observe(document.body, { subtree: true, childList: true, characterDataOldValue: true, attributeFilter });
  const follow = ({ target }: Event) => {
    // If a check is already scheduled, this scrolling may be what keeps the elements in place, and the check has to
    // take it into account.
    if (!isToLook && target instanceof Element) scrolled.set(target, target.scrollTop);
  };
  document.addEventListener("scroll", follow, { capture: true, passive: true });
}
