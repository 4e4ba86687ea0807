import { type PointerEvent, useRef } from "react";

const minSwipePx = 12;

/** Returns handlers for an element that the user can swipe away in any direction. */
export function useSwipeAway(onSwipeAway: () => void) {
  /** Where the press began, or null if it didn't begin on this element. */
  const pressStart = useRef<{ x: number; y: number } | null>(null);
  return {
    onPointerDown({ clientX: x, clientY: y }: PointerEvent) {
      pressStart.current = { x, y };
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      const from = pressStart.current;
      pressStart.current = null;
      if (from && Math.hypot(clientX - from.x, clientY - from.y) > minSwipePx) onSwipeAway();
    },
  };
}
