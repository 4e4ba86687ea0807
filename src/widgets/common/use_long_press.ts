import { type KeyboardEvent, type MouseEvent, type PointerEvent, useRef } from "react";

const longPressMs = 500;
const maxMovePx = 10;
/** The click may follow the end of the touch by up to this time. */
const maxClickDelayMs = 300;

/**
 * Suppresses the click that ends a long press. It would hit whatever is under the finger by then, such as a dialog that
 * has just opened.
 */
function suppressClick(pressed: EventTarget) {
  const suppressEvent = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const ended = new AbortController();
  const listenerOptions = { capture: true, once: true, signal: ended.signal };
  window.addEventListener("click", suppressEvent, listenerOptions);
  // Preventing the default of `touchend` suppresses the emulated mouse events and the click.
  pressed.addEventListener("touchend", (touch) => touch.preventDefault(), { ...listenerOptions, passive: false });
  setTimeout(() => ended.abort(), maxClickDelayMs);
  // A new press means that the old click won't come any more, and the next one must count.
  window.addEventListener("pointerdown", () => ended.abort(), listenerOptions);
}

/**
 * Suppresses the click after an action that fired while the pointer was down. `pressed` is the element on which the
 * press began.
 */
export function suppressClickAfterRelease(pressed: EventTarget) {
  const end = ({ type }: Event) => {
    window.removeEventListener("pointerup", end, true);
    window.removeEventListener("pointercancel", end, true);
    if (type !== "pointercancel") suppressClick(pressed);
  };
  window.addEventListener("pointerup", end, true);
  window.addEventListener("pointercancel", end, true);
}

/**
 * Returns event handlers for a long press with a finger or the mouse. The click that follows is suppressed. On a
 * keyboard, the menu key or Shift+F10 does the same.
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
        suppressClickAfterRelease(event.target);
        onLongPress();
      }, longPressMs);
    },
    onPointerMove(event: PointerEvent) {
      if (Math.hypot(event.clientX - state.current.x, event.clientY - state.current.y) > maxMovePx) stop();
    },
    onPointerUp(event: PointerEvent) {
      // On a busy device the release may be handled before the timer fires, even after a long press.
      const wasHeld = state.current.timer !== 0 && event.timeStamp - state.current.since >= longPressMs;
      stop();
      if (!wasHeld) return;
      suppressClick(event.target);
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
