import { type PointerEvent, useRef } from "react";

const least = 12;

/** Handlers for what can be wiped away. */
export function useWipe(onWipe: () => void) {
  const start = useRef({ x: 0, y: 0 });
  return {
    onPointerDown({ clientX: x, clientY: y }: PointerEvent) {
      start.current = { x, y };
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      if (Math.hypot(clientX - start.current.x, clientY - start.current.y) > least) onWipe();
    },
  };
}
