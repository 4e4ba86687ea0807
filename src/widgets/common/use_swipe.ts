import { type PointerEvent, useRef, useState } from "react";

const slop = 10;
/** Let go while it moves, a card goes on for so long. */
const glideMs = 120;
/** A finger that hasn't moved for so long rests. */
const restMs = 80;

let isSwipe = false;
const keepFinger = (event: Event) => isSwipe && event.preventDefault();

/**
 * Keeps a finger that has come down from the browser while it swipes; `onlySwipes`: there it can do nothing else. Else the
 * browser takes the swipe for a throw of its own, and the next tap anywhere only ends that.
 */
export function holdFinger({ currentTarget }: PointerEvent, onlySwipes: boolean) {
  isSwipe = onlySwipes;
  // React's own listeners may not answer.
  currentTarget.addEventListener("touchmove", keepFinger, { passive: false });
}

export type Side = "start" | "end";

interface Options {
  /** Which side is uncovered while no finger is on the card. */
  open: Side | null;
  onOpen(side: Side | null): void;
  /** The finger has left where it came down. */
  onTap?(): void;
  /** The card is doing something else with the finger. */
  off?: boolean;
  /** How much there is to uncover, in parts of the card's width. */
  start?: number;
  end?: number;
}

/** A card that is pushed aside to uncover what can be done with it. `shift` is in px, to the right. */
export function useSwipe({ open, onOpen, onTap, off, start = 0.25, end = 0.25 }: Options) {
  const [shift, setShift] = useState<number | null>(null);
  const press = useRef<{ x: number; y: number; from: number; to: number | null; speed: number; at: number }>(null);
  /** How far it moves at most, to the left and to the right. */
  const reach = ({ currentTarget: { clientWidth } }: PointerEvent) =>
    [-end * clientWidth, start * clientWidth] as const;
  const leave = ({ currentTarget }: PointerEvent) => {
    currentTarget.removeEventListener("touchmove", keepFinger);
    isSwipe = false;
    press.current = null;
    setShift(null);
  };
  const handlers = {
    onPointerDown(event: PointerEvent) {
      const [left, right] = reach(event);
      const from = open === null ? 0 : open === "start" ? right : left;
      press.current = { x: event.clientX, y: event.clientY, from, to: null, speed: 0, at: event.timeStamp };
      holdFinger(event, false);
    },
    onPointerMove(event: PointerEvent) {
      const now = press.current;
      if (!now || off) return;
      const [dx, dy] = [event.clientX - now.x, event.clientY - now.y];
      if (now.to === null) {
        if (Math.abs(dx) < slop || Math.abs(dx) < Math.abs(dy)) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        isSwipe = true;
      }
      const [left, right] = reach(event);
      const to = Math.max(left, Math.min(right, now.from + dx));
      now.speed = (to - (now.to ?? now.from)) / Math.max(event.timeStamp - now.at, 1);
      now.at = event.timeStamp;
      now.to = to;
      setShift(to);
    },
    onPointerUp(event: PointerEvent) {
      const now = press.current;
      if (now && now.to !== null) {
        const [left, right] = reach(event);
        const to = now.to + (event.timeStamp - now.at < restMs ? now.speed * glideMs : 0);
        onOpen(to > right / 2 ? "start" : to < left / 2 ? "end" : null);
      } else onTap?.();
      leave(event);
    },
    onPointerCancel: leave,
  };
  return { shift, handlers };
}
