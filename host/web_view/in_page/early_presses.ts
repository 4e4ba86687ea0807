import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Blocks presses that the user meant for the previous document but that reach this new one. The returned function makes
 * an exception for the next press.
 */
export function blockPreviousDocumentPresses({ sendMessage, listen }: HostPageScriptHelpers) {
  /** Minimum time that a document must exist before a user can react to it. */
  const minDocumentAgeMs = 150;
  let documentShownAt = Date.now();
  listen("pageshow", ({ persisted }) => {
    // Restarts the time when the document comes back from the browser's back/forward cache.
    if (persisted) documentShownAt = Date.now();
  });

  let isNextPressAccepted = false;
  let isPressAccepted = false;
  let isBlockingPress = false;
  for (const type of ["pointerdown", "touchstart", "pointerup", "touchend", "mousedown", "mouseup", "click"] as const) {
    listen(type, (event) => {
      if (!event.isTrusted) return;
      if (type === "pointerdown") {
        isPressAccepted = isNextPressAccepted;
        isNextPressAccepted = false;
      }
      // Uses the time of the input itself, as a busy page may receive the event much later.
      const isEarly = !isPressAccepted && performance.timeOrigin + event.timeStamp < documentShownAt + minDocumentAgeMs;
      if (isEarly && !isBlockingPress) sendMessage({ is: "missed" });
      if (isEarly || type === "pointerdown") isBlockingPress = isEarly;
      if (!isBlockingPress) return;
      event.stopImmediatePropagation();
      if (event.cancelable && type !== "pointerdown" && type !== "touchstart") event.preventDefault();
    });
  }
  return function acceptNextPress() {
    isNextPressAccepted = true;
  };
}
