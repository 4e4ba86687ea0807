import { type PointerEvent, useRef, useState } from "react";

const minSwipePx = 10;
/**
 * A released card opens or closes as if it had moved on at its last speed for this time in ms. So a short, quick swipe
 * is enough.
 */
const assumedGlideMs = 120;
/**
 * Maximum time in ms between the last movement and the release of a moving finger. After a longer pause the finger
 * counts as still.
 */
const maxPauseBeforeReleaseMs = 80;

let isScrollPrevented = false;
const preventScrollIfSwiping = (event: Event) => isScrollPrevented && event.preventDefault();

/**
 * Stops the browser from scrolling while a finger swipes a card sideways. With `onlySwipes`, for elements that don't
 * scroll, scrolling is blocked from the first movement on. A scroll that the browser has started would swallow the next
 * tap.
 */
export function preventScrollDuringSwipe({ currentTarget }: PointerEvent, onlySwipes: boolean) {
  isScrollPrevented = onlySwipes;
  // Registers the listener directly, because React's `touchmove` listeners are passive and can't prevent scrolling.
  currentTarget.addEventListener("touchmove", preventScrollIfSwiping, { passive: false });
}

export type UncoveredCardSide = "start" | "end";

interface CardSwipeOptions {
  /** Which side is uncovered while no finger touches the card. Null: none. */
  openSide: UncoveredCardSide | null;
  onOpenSideChange(side: UncoveredCardSide | null): void;
  /** Called when the finger is lifted without a swipe. */
  onTap?(): void;
  /** Disables swiping while the card uses the finger for something else, such as sorting. */
  isDisabled?: boolean;
  /** Width of the actions on each side, as a fraction of the card's width. */
  widthFractionOfStartActions?: number;
  widthFractionOfEndActions?: number;
}

/**
 * Makes a card swipeable, to uncover actions on its sides. `shift` is the card's displacement in px to the right, or
 * null while no finger moves it.
 */
export function useCardSwipe({
  openSide,
  onOpenSideChange,
  onTap,
  isDisabled,
  widthFractionOfStartActions = 0.25,
  widthFractionOfEndActions = 0.25,
}: CardSwipeOptions) {
  const [shift, setShift] = useState<number | null>(null);
  const pressRef = useRef<{
    x: number;
    y: number;
    startShift: number;
    currentShift: number | null;
    speed: number;
    movedAt: number;
  }>(null);
  /** Returns the smallest and largest possible `shift` in px. */
  const getShiftRange = ({ currentTarget: { clientWidth } }: PointerEvent) =>
    [-widthFractionOfEndActions * clientWidth, widthFractionOfStartActions * clientWidth] as const;
  const endSwipe = ({ currentTarget }: PointerEvent) => {
    currentTarget.removeEventListener("touchmove", preventScrollIfSwiping);
    isScrollPrevented = false;
    pressRef.current = null;
    setShift(null);
  };
  const handlers = {
    onPointerDown(event: PointerEvent) {
      const [left, right] = getShiftRange(event);
      const startShift = openSide === null ? 0 : openSide === "start" ? right : left;
      pressRef.current = {
        x: event.clientX,
        y: event.clientY,
        startShift,
        currentShift: null,
        speed: 0,
        movedAt: event.timeStamp,
      };
      preventScrollDuringSwipe(event, false);
    },
    onPointerMove(event: PointerEvent) {
      const press = pressRef.current;
      if (!press || isDisabled) return;
      const [dx, dy] = [event.clientX - press.x, event.clientY - press.y];
      if (press.currentShift === null) {
        if (Math.abs(dx) < minSwipePx || Math.abs(dx) < Math.abs(dy)) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        isScrollPrevented = true;
      }
      const [left, right] = getShiftRange(event);
      const newShift = Math.max(left, Math.min(right, press.startShift + dx));
      press.speed =
        (newShift - (press.currentShift ?? press.startShift)) / Math.max(event.timeStamp - press.movedAt, 1);
      press.movedAt = event.timeStamp;
      press.currentShift = newShift;
      setShift(newShift);
    },
    onPointerUp(event: PointerEvent) {
      const press = pressRef.current;
      if (press && press.currentShift !== null) {
        const [left, right] = getShiftRange(event);
        const finalShift =
          press.currentShift +
          (event.timeStamp - press.movedAt < maxPauseBeforeReleaseMs ? press.speed * assumedGlideMs : 0);
        onOpenSideChange(finalShift > right / 2 ? "start" : finalShift < left / 2 ? "end" : null);
      } else onTap?.();
      endSwipe(event);
    },
    onPointerCancel: endSwipe,
  };
  return { shift, handlers };
}
