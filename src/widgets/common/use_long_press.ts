import { type KeyboardEvent, type MouseEvent, type PointerEvent, useRef } from "react";

const holdMs = 500;
const slop = 10;
/** How long after the finger has left its click may still come. */
const clickMs = 300;

/**
 * The click that ends a long press falls on whatever lies under the finger by then: what has opened there, or the same
 * element, which may no longer know of the press.
 */
function swallowClick(pressed: EventTarget) {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const over = new AbortController();
  const once = { capture: true, once: true, signal: over.signal };
  window.addEventListener("click", swallow, once);
  // A finger's click comes with mouse events before it, and none of them if its touch is answered.
  pressed.addEventListener("touchend", (touch) => touch.preventDefault(), { ...once, passive: false });
  setTimeout(() => over.abort(), clickMs);
  // The next tap has a click of its own.
  window.addEventListener("pointerdown", () => over.abort(), once);
}

/** For whatever acts while the finger is still down: letting go then presses nothing. `pressed`: what it came down on. */
export function swallowClickOnRelease(pressed: EventTarget) {
  const end = ({ type }: Event) => {
    window.removeEventListener("pointerup", end, true);
    window.removeEventListener("pointercancel", end, true);
    if (type !== "pointercancel") swallowClick(pressed);
  };
  window.addEventListener("pointerup", end, true);
  window.addEventListener("pointercancel", end, true);
}

/**
 * Handlers for an element that answers a long press of finger or mouse, whose click is swallowed. A keyboard has its menu
 * key for that, or Shift and F10.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const state = useRef({ timer: 0, x: 0, y: 0, since: 0 });
  if (!onLongPress) return {};
  const stop = () => {
    window.clearTimeout(state.current.timer);
    state.current.timer = 0;
  };
  return {
    onPointerDown(event: PointerEvent) {
      const now = state.current;
      stop();
      now.x = event.clientX;
      now.y = event.clientY;
      now.since = event.timeStamp;
      now.timer = window.setTimeout(() => {
        now.timer = 0;
        swallowClickOnRelease(event.target);
        onLongPress();
      }, holdMs);
    },
    onPointerMove(event: PointerEvent) {
      if (Math.hypot(event.clientX - state.current.x, event.clientY - state.current.y) > slop) stop();
    },
    onPointerUp(event: PointerEvent) {
      // On a busy device the finger may be reported sooner than the timer, however long it was down.
      const wasHeld = state.current.timer !== 0 && event.timeStamp - state.current.since >= holdMs;
      stop();
      if (!wasHeld) return;
      swallowClick(event.target);
      onLongPress();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== "ContextMenu" && !(event.shiftKey && event.key === "F10")) return;
      event.preventDefault();
      onLongPress();
    },
    onPointerCancel: stop,
    onPointerLeave: stop,
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
    },
  };
}
