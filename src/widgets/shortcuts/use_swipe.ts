import { type PointerEvent, useRef, useState } from "react";

const slop = 10;

export type Side = "start" | "end";

interface Options {
  /** Which side is uncovered while no finger is on the card. */
  open: Side | null;
  onOpen(side: Side | null): void;
  /** The card is doing something else with the finger. */
  off: boolean;
}

/** A card that is pushed aside to uncover a quarter of its width. `shift` is in px, to the right. */
export function useSwipe({ open, onOpen, off }: Options) {
  const [shift, setShift] = useState<number | null>(null);
  const press = useRef<{ x: number; y: number; from: number; to: number | null } | null>(null);
  const widthOf = (event: PointerEvent) => event.currentTarget.clientWidth / 4;
  const end = () => {
    press.current = null;
    setShift(null);
  };
  const handlers = {
    onPointerDown(event: PointerEvent) {
      const from = open === null ? 0 : widthOf(event) * (open === "start" ? 1 : -1);
      press.current = { x: event.clientX, y: event.clientY, from, to: null };
    },
    onPointerMove(event: PointerEvent) {
      const now = press.current;
      if (!now || off) return;
      const [dx, dy] = [event.clientX - now.x, event.clientY - now.y];
      if (now.to === null) {
        if (Math.abs(dx) < slop || Math.abs(dx) < Math.abs(dy)) return;
        event.currentTarget.setPointerCapture(event.pointerId);
      }
      const width = widthOf(event);
      now.to = Math.max(-width, Math.min(width, now.from + dx));
      setShift(now.to);
    },
    onPointerUp(event: PointerEvent) {
      const half = widthOf(event) / 2;
      const to = press.current?.to ?? null;
      if (to !== null) onOpen(to > half ? "start" : to < -half ? "end" : null);
      else if (open) onOpen(null);
      end();
    },
    onPointerCancel: end,
  };
  return { shift, handlers };
}
