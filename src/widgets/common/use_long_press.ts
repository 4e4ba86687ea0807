import { type MouseEvent, type PointerEvent, useRef } from "react";

const holdMs = 500;
const slop = 10;
/** How long after the finger has left its click may still come. */
const clickMs = 300;

/** The click that ends a long press falls on whatever has opened under the finger. */
function swallowClick() {
  const swallow = (click: Event) => {
    click.preventDefault();
    click.stopPropagation();
  };
  window.addEventListener("click", swallow, { capture: true, once: true });
  window.setTimeout(() => window.removeEventListener("click", swallow, true), clickMs);
}

/** Handlers for an element that answers a long press of finger or mouse; the click that ends the press is swallowed. */
export function useLongPress(onLongPress: ((event: PointerEvent) => void) | undefined) {
  const state = useRef({ timer: 0, x: 0, y: 0, done: false });
  if (!onLongPress) return {};
  const stop = () => window.clearTimeout(state.current.timer);
  return {
    onPointerDown(event: PointerEvent) {
      const now = state.current;
      stop();
      now.done = false;
      now.x = event.clientX;
      now.y = event.clientY;
      now.timer = window.setTimeout(() => {
        now.done = true;
        onLongPress(event);
      }, holdMs);
    },
    onPointerMove(event: PointerEvent) {
      if (Math.hypot(event.clientX - state.current.x, event.clientY - state.current.y) > slop) stop();
    },
    onPointerUp() {
      stop();
      if (!state.current.done) return;
      state.current.done = false;
      swallowClick();
    },
    onPointerCancel: stop,
    onPointerLeave: stop,
    onClickCapture(event: MouseEvent) {
      if (!state.current.done) return;
      state.current.done = false;
      event.preventDefault();
      event.stopPropagation();
    },
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
    },
  };
}
