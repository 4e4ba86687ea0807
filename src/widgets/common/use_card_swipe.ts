import { type PointerEvent, useRef, useState } from "react";

const minSwipePx = 10;
/** A card that is released while moving counts as if it had moved on for this time. */
const glideMs = 120;
/** A finger counts as still after this time without movement. */
const stillMs = 80;

let isSwiping = false;
const preventScroll = (event: Event) => isSwiping && event.preventDefault();

/**
 * Stops the browser from scrolling while a finger swipes a card sideways. With `onlySwipes`, for elements that don't
 * scroll, scrolling is blocked from the first movement on. A scroll that the browser has started would swallow the next
 * tap.
 */
export function preventScrollDuringSwipe({ currentTarget }: PointerEvent, onlySwipes: boolean) {
  isSwiping = onlySwipes;
  // React registers passive `touchmove` listeners, which can't prevent scrolling.
  currentTarget.addEventListener("touchmove", preventScroll, { passive: false });
}

export type SwipeSide = "start" | "end";

interface Options {
  /** Which side is uncovered while no finger touches the card. */
  open: SwipeSide | null;
  onOpen(side: SwipeSide | null): void;
  /** Called when the finger is lifted without a swipe. */
  onTap?(): void;
  /** Disables swiping while the card uses the finger for something else, such as sorting. */
  isDisabled?: boolean;
  /** Width of the actions on each side, as a fraction of the card's width. */
  startFraction?: number;
  endFraction?: number;
}

/**
 * Makes a card swipeable, to uncover actions on its sides. `shift` is the card's displacement in px to the right, or
 * null while no finger moves it.
 */
export function useCardSwipe({ open, onOpen, onTap, isDisabled, startFraction = 0.25, endFraction = 0.25 }: Options) {
  const [shift, setShift] = useState<number | null>(null);
  const press = useRef<{ x: number; y: number; from: number; to: number | null; speed: number; at: number }>(null);
  /** Returns the smallest and largest possible `shift` in px. */
  const getShiftRange = ({ currentTarget: { clientWidth } }: PointerEvent) =>
    [-endFraction * clientWidth, startFraction * clientWidth] as const;
  const endSwipe = ({ currentTarget }: PointerEvent) => {
    currentTarget.removeEventListener("touchmove", preventScroll);
    isSwiping = false;
    press.current = null;
    setShift(null);
  };
  const handlers = {
    onPointerDown(event: PointerEvent) {
      const [left, right] = getShiftRange(event);
      const from = open === null ? 0 : open === "start" ? right : left;
      press.current = { x: event.clientX, y: event.clientY, from, to: null, speed: 0, at: event.timeStamp };
      preventScrollDuringSwipe(event, false);
    },
    onPointerMove(event: PointerEvent) {
      const now = press.current;
      if (!now || isDisabled) return;
      const [dx, dy] = [event.clientX - now.x, event.clientY - now.y];
      if (now.to === null) {
        if (Math.abs(dx) < minSwipePx || Math.abs(dx) < Math.abs(dy)) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        isSwiping = true;
      }
      const [left, right] = getShiftRange(event);
      const to = Math.max(left, Math.min(right, now.from + dx));
      now.speed = (to - (now.to ?? now.from)) / Math.max(event.timeStamp - now.at, 1);
      now.at = event.timeStamp;
      now.to = to;
      setShift(to);
    },
    onPointerUp(event: PointerEvent) {
      const now = press.current;
      if (now && now.to !== null) {
        const [left, right] = getShiftRange(event);
        const to = now.to + (event.timeStamp - now.at < stillMs ? now.speed * glideMs : 0);
        onOpen(to > right / 2 ? "start" : to < left / 2 ? "end" : null);
      } else onTap?.();
      endSwipe(event);
    },
    onPointerCancel: endSwipe,
  };
  return { shift, handlers };
}
