import { type PointerEvent, useRef } from "react";
import { holdFinger } from "../../common/use_swipe.ts";

const far = 40;

/** Handlers for swipes on a bar: to the left −1, to the right 1; up or down is the other one. */
export function useSwipe(onSideways: (direction: -1 | 1) => void, onUpOrDown: (() => void) | undefined) {
  const start = useRef<{ x: number; y: number } | null>(null);
  const swiped = useRef(false);
  return {
    style: { touchAction: "none" as const },
    onPointerDown(event: PointerEvent) {
      start.current = { x: event.clientX, y: event.clientY };
      swiped.current = false;
      holdFinger(event, true);
    },
    onPointerUp(event: PointerEvent) {
      if (!start.current) return;
      const x = event.clientX - start.current.x;
      const y = event.clientY - start.current.y;
      start.current = null;
      if (Math.abs(x) > far && Math.abs(x) > 2 * Math.abs(y)) {
        swiped.current = true;
        onSideways(x < 0 ? -1 : 1);
      } else if (Math.abs(y) > far / 2 && Math.abs(y) > 2 * Math.abs(x)) {
        swiped.current = true;
        onUpOrDown?.();
      }
    },
    /** The tap that ends a swipe is none. */
    onClickCapture(event: { stopPropagation(): void; preventDefault(): void }) {
      if (!swiped.current) return;
      swiped.current = false;
      event.stopPropagation();
      event.preventDefault();
    },
  };
}
