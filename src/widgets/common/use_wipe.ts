import { type PointerEvent, useRef } from "react";

const least = 12;

/** Handlers for what can be wiped away. */
export function useWipe(onWipe: () => void) {
  /** Null: the finger came down elsewhere, before this was under it. */
  const start = useRef<{ x: number; y: number } | null>(null);
  return {
    onPointerDown({ clientX: x, clientY: y }: PointerEvent) {
      start.current = { x, y };
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      const from = start.current;
      start.current = null;
      if (from && Math.hypot(clientX - from.x, clientY - from.y) > least) onWipe();
    },
  };
}
