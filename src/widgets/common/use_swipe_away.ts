import { type PointerEvent, useRef } from "react";

const minSwipePx = 12;

/** Returns handlers for an element that the user can swipe away in any direction. */
export function useSwipeAway(onSwipeAway: () => void) {
  /** Where the press began, or null if it didn't begin on this element. */
  const start = useRef<{ x: number; y: number } | null>(null);
  return {
    onPointerDown({ clientX: x, clientY: y }: PointerEvent) {
      start.current = { x, y };
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      const from = start.current;
      start.current = null;
      if (from && Math.hypot(clientX - from.x, clientY - from.y) > minSwipePx) onSwipeAway();
    },
  };
}
