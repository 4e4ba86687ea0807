import { type KeyboardEvent, type MouseEvent, type PointerEvent, useRef } from "react";

const longPressMs = 500;
const maxMovePx = 10;
/** Maximum time in ms between the end of a touch and its click. */
const maxClickDelayMs = 300;

/**
 * Suppresses the click that ends a long press. It would hit whatever is under the finger by then, such as a dialog that
 * has just opened.
 */
function suppressNextClick(pressedElement: EventTarget) {
  const suppressEvent = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const suppressionEnd = new AbortController();
  const listenerOptions = { capture: true, once: true, signal: suppressionEnd.signal };
  window.addEventListener("click", suppressEvent, listenerOptions);
  // Suppresses the emulated mouse events and the click, by preventing the default of `touchend`.
  pressedElement.addEventListener("touchend", (touch) => touch.preventDefault(), {
    ...listenerOptions,
    passive: false,
  });
  setTimeout(() => suppressionEnd.abort(), maxClickDelayMs);
  // Stops suppressing when a new press begins: the old click won't come any more, and the next one must count.
  window.addEventListener("pointerdown", () => suppressionEnd.abort(), listenerOptions);
}

/**
 * Suppresses the click after an action that fired while the pointer was down. `pressedElement` is the element on which
 * the press began.
 */
export function suppressClickAfterRelease(pressedElement: EventTarget) {
  const onRelease = ({ type }: Event) => {
    window.removeEventListener("pointerup", onRelease, true);
    window.removeEventListener("pointercancel", onRelease, true);
    if (type !== "pointercancel") suppressNextClick(pressedElement);
  };
  window.addEventListener("pointerup", onRelease, true);
  window.addEventListener("pointercancel", onRelease, true);
}

/**
 * Returns event handlers for a long press with a finger or the mouse. The click that follows is suppressed. On a
 * keyboard, the menu key or Shift+F10 does the same.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const pressRef = useRef({ timer: 0, x: 0, y: 0, since: 0 });
  if (!onLongPress) return {};
  const cancelLongPress = () => {
    window.clearTimeout(pressRef.current.timer);
    pressRef.current.timer = 0;
  };
  return {
    onPointerDown(event: PointerEvent) {
      const press = pressRef.current;
      cancelLongPress();
      press.x = event.clientX;
      press.y = event.clientY;
      press.since = event.timeStamp;
      press.timer = window.setTimeout(() => {
        press.timer = 0;
        suppressClickAfterRelease(event.target);
        onLongPress();
      }, longPressMs);
    },
    onPointerMove(event: PointerEvent) {
      if (Math.hypot(event.clientX - pressRef.current.x, event.clientY - pressRef.current.y) > maxMovePx)
        cancelLongPress();
    },
    onPointerUp(event: PointerEvent) {
      // Whether the press was long although the timer hasn't fired yet, as happens on a busy device.
      const isLongPress = pressRef.current.timer !== 0 && event.timeStamp - pressRef.current.since >= longPressMs;
      cancelLongPress();
      if (!isLongPress) return;
      suppressNextClick(event.target);
      onLongPress();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== "ContextMenu" && !(event.shiftKey && event.key === "F10")) return;
      event.preventDefault();
      onLongPress();
    },
    onPointerCancel: cancelLongPress,
    onPointerLeave: cancelLongPress,
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
    },
  };
}
