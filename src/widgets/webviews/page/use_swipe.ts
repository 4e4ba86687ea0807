import { type PointerEvent, useRef } from "react";
import { preventScrollDuringSwipe } from "../../common/use_card_swipe.ts";

const minSwipeDistance = 40;

/**
 * Returns event handlers that detect swipes on a bar. `onSideways` gets −1 for a swipe to the left and 1 for one to the
 * right.
 */
export function useSwipe(onSideways: (direction: -1 | 1) => void, onUpOrDown: (() => void) | undefined) {
  const start = useRef<{ x: number; y: number } | null>(null);
  const swiped = useRef(false);
  return {
    style: { touchAction: "none" as const },
    onPointerDown(event: PointerEvent) {
      start.current = { x: event.clientX, y: event.clientY };
      swiped.current = false;
      preventScrollDuringSwipe(event, true);
    },
    onPointerUp(event: PointerEvent) {
      if (!start.current) return;
      const x = event.clientX - start.current.x;
      const y = event.clientY - start.current.y;
      start.current = null;
      if (Math.abs(x) > minSwipeDistance && Math.abs(x) > 2 * Math.abs(y)) {
        swiped.current = true;
        onSideways(x < 0 ? -1 : 1);
      } else if (Math.abs(y) > minSwipeDistance / 2 && Math.abs(y) > 2 * Math.abs(x)) {
        swiped.current = true;
        onUpOrDown?.();
      }
    },
    /** Suppresses the click that the browser fires after a swipe. */
    onClickCapture(event: { stopPropagation(): void; preventDefault(): void }) {
      if (!swiped.current) return;
      swiped.current = false;
      event.stopPropagation();
      event.preventDefault();
    },
  };
}
