import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/** Blocks presses that the user meant for the previous document but that reach this new one. */
export function blockPreviousDocumentPresses({ sendMessage, listen }: HostPageScriptHelpers): {
  /** Accepts the next press, which the host has checked against what the user saw. */
  acceptNextPress(): void;
} & Pick<PageFunctionsCalledByHost, "acceptUncheckedPresses"> {
  /** Minimum time that a document must exist before a user can react to it. */
  const minDocumentAgeMs = 150;
  /**
   * Maximum time until the host learns of a new document, on a busy machine. Until then, it may send presses meant for
   * the previous document, without checking them.
   */
  const maxHostDelayMs = 2000;
  const documentCreatedAt = performance.now();

  // Frames are known at once, as the host only checks presses in the main document.
  let doesHostKnowDocument = window !== top;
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
      const minAgeMs = doesHostKnowDocument ? minDocumentAgeMs : maxHostDelayMs;
      const isEarly = !isPressAccepted && event.timeStamp < documentCreatedAt + minAgeMs;
      if (isEarly && !isBlockingPress) sendMessage({ is: "missed" });
      if (isEarly || type === "pointerdown") isBlockingPress = isEarly;
      if (!isBlockingPress) return;
      event.stopImmediatePropagation();
      if (event.cancelable && type !== "pointerdown" && type !== "touchstart") event.preventDefault();
    });
  }
  return {
    acceptNextPress() {
      doesHostKnowDocument = isNextPressAccepted = true;
    },
    acceptUncheckedPresses() {
      doesHostKnowDocument = true;
    },
  };
}
