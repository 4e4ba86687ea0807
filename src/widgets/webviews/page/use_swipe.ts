import { type PointerEvent, useRef } from "react";
import { preventScrollDuringSwipe } from "../../common/use_card_swipe.ts";

/** Minimum length of a swipe to the left or right. Half of it is enough for a swipe up or down. */
const minSidewaysSwipePx = 40;

/**
 * Returns event handlers that detect swipes on a bar. `onSideways` gets −1 for a swipe to the left and 1 for one to the
 * right.
 */
export function useBarSwipe(onSideways: (direction: -1 | 1) => void, onUpOrDown: (() => void) | undefined) {
  const startPosition = useRef<{ x: number; y: number } | null>(null);
  const hasSwiped = useRef(false);
  return {
    style: { touchAction: "none" as const },
    onPointerDown(event: PointerEvent) {
      startPosition.current = { x: event.clientX, y: event.clientY };
      hasSwiped.current = false;
      preventScrollDuringSwipe(event, true);
    },
    onPointerUp(event: PointerEvent) {
      if (!startPosition.current) return;
      const x = event.clientX - startPosition.current.x;
      const y = event.clientY - startPosition.current.y;
      startPosition.current = null;
      if (Math.abs(x) > minSidewaysSwipePx && Math.abs(x) > 2 * Math.abs(y)) {
        hasSwiped.current = true;
        onSideways(x < 0 ? -1 : 1);
      } else if (Math.abs(y) > minSidewaysSwipePx / 2 && Math.abs(y) > 2 * Math.abs(x)) {
        hasSwiped.current = true;
        onUpOrDown?.();
      }
    },
    /** Suppresses the click that the browser fires after a swipe. */
    onClickCapture(event: { stopPropagation(): void; preventDefault(): void }) {
      if (!hasSwiped.current) return;
      hasSwiped.current = false;
      event.stopPropagation();
      event.preventDefault();
    },
  };
}
