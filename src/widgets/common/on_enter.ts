import type { KeyboardEvent as ReactKeyboardEvent } from "react";
import { isTextField } from "../../utils/text_field.ts";

/** Minimum time without a letter after which the user isn't writing the same text any more. */
const minPauseAfterTextMs = 1000;

/** Whether the element is a text field of the app, not of a web page. */
const isAppTextField = (element: Element) => isTextField(element) && !element.closest(".k-picture, .k-question");

/**
 * Ignores what the user types on after Enter has closed their field, until they pause, click, or press a key such as Tab.
 * Spaces would otherwise press the button that has the focus now, and a web page in front would get the whole text.
 */
function ignoreTextWithoutField(enterPressedAt: number) {
  const filter = new AbortController();
  const options = { capture: true, signal: filter.signal };
  let lastLetterAt = enterPressedAt;
  const ignoreText = (event: KeyboardEvent) => {
    const { key, timeStamp } = event;
    if (timeStamp - lastLetterAt > minPauseAfterTextMs || /^(Tab|Escape|Arrow)/.test(key)) {
      filter.abort();
      return;
    }
    if (!/^(.|Enter|Backspace|Dead)$/.test(key) || event.ctrlKey || event.metaKey) return;
    // Spaces and Enter don't count, so that a button soon reacts to a user who presses them again.
    if (!/^( |Enter)$/.test(key)) lastLetterAt = timeStamp;
    if (isAppTextField(event.target as Element)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener("keydown", ignoreText, options);
  // Firefox presses a button when the space bar is released.
  window.addEventListener("keyup", ignoreText, options);
  window.addEventListener("pointerdown", () => filter.abort(), options);
}

/**
 * Returns a handler that calls `run` on Enter. If `run` closes the field, the focus moves to a button, which the same
 * key press would activate without `preventDefault`. Ignores a key that is still down from before the field opened.
 */
export const createEnterHandler = (run: () => void) => (event: ReactKeyboardEvent) => {
  if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
  event.preventDefault();
  if (event.repeat) return;
  if (isAppTextField(event.target as Element)) ignoreTextWithoutField(event.nativeEvent.timeStamp);
  run();
};

/**
 * Ignores Enter and Space on a button while the user still holds the key that opened the button's dialog. The key's
 * repetitions would press the button.
 */
export function ignoreHeldKey(event: ReactKeyboardEvent) {
  if (event.repeat && /^(Enter| )$/.test(event.key)) event.preventDefault();
}
