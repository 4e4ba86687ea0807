import { type PointerEvent, useRef } from "react";

const far = 40;

/** Else the browser takes the swipe for a throw of its own, and the next tap anywhere only ends that. */
const keepFinger = (event: Event) => event.preventDefault();

/** Handlers for swipes on a bar: to the left −1, to the right 1; up or down is the other one. */
export function useSwipe(onSideways: (direction: -1 | 1) => void, onUpOrDown: (() => void) | undefined) {
  const start = useRef<{ x: number; y: number } | null>(null);
  const swiped = useRef(false);
  return {
    style: { touchAction: "none" as const },
    onPointerDown(event: PointerEvent) {
      start.current = { x: event.clientX, y: event.clientY };
      swiped.current = false;
      // React's own listeners may not answer.
      event.currentTarget.addEventListener("touchmove", keepFinger, { passive: false });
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
