import { type PointerEvent, useRef, useState, type WheelEvent } from "react";

interface Point {
  x: number;
  y: number;
}
interface Placed extends Point {
  scale: number;
}

const whole: Placed = { x: 0, y: 0, scale: 1 };
const mostScale = 8;
/** A finger that rests is never quite still. */
const restPx = 5;

/** Lets the player look closer at a picture: two fingers or the wheel zoom, one finger moves it. */
export function useZoom() {
  const [placed, setPlaced] = useState(whole);
  const fingers = useRef(new Map<number, Point>());
  const moved = useRef(0);

  const zoom = (by: number) =>
    setPlaced(({ x, y, scale }) => {
      const next = Math.min(mostScale, Math.max(1, scale * by));
      return next === 1 ? whole : { x: (x * next) / scale, y: (y * next) / scale, scale: next };
    });
  const span = () => {
    const [one, other] = [...fingers.current.values()];
    return one && other ? Math.hypot(one.x - other.x, one.y - other.y) : 0;
  };
  const lift = (event: PointerEvent) => void fingers.current.delete(event.pointerId);

  return {
    transform: `translate(${placed.x}px, ${placed.y}px) scale(${placed.scale})`,
    reset: () => setPlaced(whole),
    /** Whether the last touch was no tap. */
    hasMoved: () => moved.current > restPx,
    handlers: {
      onPointerDown(event: PointerEvent) {
        if (fingers.current.size === 0) moved.current = 0;
        fingers.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
        event.currentTarget.setPointerCapture(event.pointerId);
      },
      onPointerMove(event: PointerEvent) {
        const before = fingers.current.get(event.pointerId);
        if (!before) return;
        const width = span();
        const [dx, dy] = [event.clientX - before.x, event.clientY - before.y];
        moved.current += Math.hypot(dx, dy);
        fingers.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
        if (width > 0) zoom(span() / width);
        else setPlaced((now) => (now.scale === 1 ? now : { ...now, x: now.x + dx, y: now.y + dy }));
      },
      onPointerUp: lift,
      onPointerCancel: lift,
      onWheel: (event: WheelEvent) => zoom(Math.exp(-event.deltaY / 300)),
    },
  };
}
