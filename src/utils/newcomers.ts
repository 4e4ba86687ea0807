import { isOwnDoing } from "./last_deed.ts";
import { layoutPartSelector } from "./layout_parts.ts";

/** What comes or moves while the player looks: cards of lists and of the dashboard, dialogs and messages. */
const things = `${layoutPartSelector("movingItems")} > *, ${layoutPartSelector("movingItem")}, .MuiModal-root`;
const lists = layoutPartSelector("scroller");
/** The one that this is part of. */
export const thingOf = (part: Element) => part.closest(things);

/** So long after it has come to rest a card is what the player saw when they aimed. */
const cardMs = 250;
/** Cards may glide to their new place. */
const glideMs = 200;
/** A dialog fades in, and has to be noticed first. */
const dialogMs = 400;
/** The finger still finds the same. */
const slop = 8;

interface Place {
  x: number;
  y: number;
}

/** In the page's layout, whatever has scrolled or glides. `known`: most stand in the same few boxes. */
function placeOf(thing: HTMLElement, known: Map<Element, Place>): Place {
  const box = thing.offsetParent;
  let from = box ? known.get(box) : { x: 0, y: 0 };
  if (!from) {
    from = placeOf(box as HTMLElement, known);
    known.set(box!, from);
  }
  return { x: from.x + thing.offsetLeft, y: from.y + thing.offsetTop };
}

function isOnScreen(thing: HTMLElement): boolean {
  const { top, bottom } = thing.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/** Lists that keep their order for the player's finger: whom they scroll to doesn't come by itself. */
const inHand = new Set<Element>();
let lookAgain = () => {};

export const takeInHand = (list: Element) => void inHand.add(list);
/** To be called before its order changes. */
export function letGoOf(list: Element) {
  if (inHand.has(list)) lookAgain();
  inHand.delete(list);
}

/**
 * What has come under the finger by itself takes no tap for a moment: that was meant for what lay there before. It is
 * marked in the page, and the styles see to it.
 */
export function holdNewcomers() {
  let places = new Map<Element, Place>();
  const scrolled = new WeakMap<Element, number>();
  const until = new WeakMap<Element, number>();
  let isToLook = false;
  let isOwn = false;

  const hold = (thing: HTMLElement) => {
    const restMs = thing.getAnimations().length > 0 ? glideMs + cardMs : cardMs;
    const ms = thing.closest(lists) ? restMs : dialogMs;
    until.set(thing, performance.now() + ms);
    thing.dataset.new = "";
    const free = () => performance.now() >= until.get(thing)! && delete thing.dataset.new;
    // A timer may end a little early.
    setTimeout(free, ms + 1);
  };
  const look = () => {
    const before = places;
    places = new Map();
    const boxes = new Map<Element, Place>();
    const late: HTMLElement[] = [];
    const scrolledBy = new Map<Element, number>();
    for (const list of document.querySelectorAll(lists)) {
      scrolledBy.set(list, list.scrollTop - (scrolled.get(list) ?? 0));
      scrolled.set(list, list.scrollTop);
    }
    const isNew = (thing: HTMLElement, { x, y }: Place) => {
      const former = before.get(thing);
      const list = thing.closest(lists);
      if (list && inHand.has(list)) return false;
      if (!former) return isOnScreen(thing);
      if (!list) return false;
      const [right, down] = [x - former.x, y - former.y];
      // What was scrolled along with it stays where the player sees it.
      const seen = down - (scrolledBy.get(list) ?? 0);
      return Math.abs(right) > slop || (Math.abs(down) > slop && Math.abs(seen) > slop);
    };
    for (const thing of document.querySelectorAll<HTMLElement>(things)) {
      const isSeen = thing.offsetWidth > 0;
      // Behind the browser or another section it keeps its place: whoever comes back finds it there.
      const place = isSeen ? placeOf(thing, boxes) : before.get(thing);
      if (place) places.set(thing, place);
      if (place && isSeen && !isOwn && isNew(thing, place)) late.push(thing);
    }
    for (const thing of late) hold(thing);
    isToLook = false;
    isOwn = false;
  };
  lookAgain = look;
  /** Nothing is measured while the player scrolls, nor with each tick of a clock: its text keeps its length. */
  const movesNothing = ({ target, oldValue }: MutationRecord) =>
    (target instanceof Text && target.length === oldValue?.length) || [...inHand].some((list) => list.contains(target));
  const changes = new MutationObserver((records) => {
    if (records.every(movesNothing)) return;
    isOwn ||= isOwnDoing();
    if (!isToLook) requestAnimationFrame(look);
    isToLook = true;
  });
  const attributeFilter = ["style", "class", "hidden"];
  changes.observe(document.body, { subtree: true, childList: true, characterDataOldValue: true, attributeFilter });
  const follow = ({ target }: Event) => {
    // Until it was looked, this may be what keeps things in place.
    if (!isToLook && target instanceof Element) scrolled.set(target, target.scrollTop);
  };
  document.addEventListener("scroll", follow, { capture: true, passive: true });
}
