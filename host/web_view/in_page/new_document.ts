import type { PageTools } from "./tools.ts";

/** Refuses presses that were meant for the former document, and reached this one because the page was changing. */
export function refuseEarlyPresses({ sendMessage, listen }: PageTools) {
  /** Nobody can mean a document that has been there for less. */
  const minSeenMs = 150;
  let startedAt = Date.now();
  listen("pageshow", ({ persisted }) => {
    // The document comes back from the browser's cache.
    if (persisted) startedAt = Date.now();
  });

  let isRefused = false;
  for (const type of ["pointerdown", "touchstart", "pointerup", "touchend", "mousedown", "mouseup", "click"] as const) {
    listen(type, (event) => {
      if (!event.isTrusted) return;
      // An event keeps the time of the input, however long the page was busy since.
      const isEarly = performance.timeOrigin + event.timeStamp < startedAt + minSeenMs;
      if (isEarly && !isRefused) sendMessage({ is: "missed" });
      if (isEarly || type === "pointerdown") isRefused = isEarly;
      if (!isRefused) return;
      event.stopImmediatePropagation();
      if (event.cancelable && type !== "pointerdown" && type !== "touchstart") event.preventDefault();
    });
  }
}
