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

/** The `pointerdown` events that an element with a long press handles. Elements around it ignore them. */
const handledPointerDowns = new WeakSet<Event>();
/** The `pointerdown` events that have begun a long press. */
const longPressStarts = new WeakSet<Event>();

/** Returns whether the press that began with this event has already caused a long press. */
export const hasBecomeLongPress = (pointerDown: Event) => longPressStarts.has(pointerDown);

/**
 * Returns event handlers for a long press with a finger or the mouse. The click that follows is suppressed. On a
 * keyboard, the menu key or Shift+F10 does the same. Of nested elements with a long press, only the innermost reacts.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const pressRef = useRef<{ timer: number; start: PointerEvent | null }>({ timer: 0, start: null });
  if (!onLongPress) return {};
  const cancelLongPress = () => {
    window.clearTimeout(pressRef.current.timer);
    pressRef.current.timer = 0;
  };
  const onLongPressDetected = (start: PointerEvent) => {
    longPressStarts.add(start.nativeEvent);
    onLongPress();
  };
  return {
    onPointerDown(event: PointerEvent) {
      cancelLongPress();
      if (handledPointerDowns.has(event.nativeEvent)) return;
      handledPointerDowns.add(event.nativeEvent);
      pressRef.current.start = event;
      pressRef.current.timer = window.setTimeout(() => {
        pressRef.current.timer = 0;
        suppressClickAfterRelease(event.target);
        onLongPressDetected(event);
      }, longPressMs);
    },
    onPointerMove(event: PointerEvent) {
      const { start } = pressRef.current;
      if (start && Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > maxMovePx)
        cancelLongPress();
    },
    onPointerUp(event: PointerEvent) {
      const { timer, start } = pressRef.current;
      cancelLongPress();
      // Returns unless the press was long although the timer hasn't fired yet, as happens on a busy device.
      if (timer === 0 || !start || event.timeStamp - start.timeStamp < longPressMs) return;
      suppressNextClick(event.target);
      onLongPressDetected(start);
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.defaultPrevented) return;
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
