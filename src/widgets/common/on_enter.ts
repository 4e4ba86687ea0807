import type { KeyboardEvent } from "react";

/**
 * Returns a handler that calls `run` on Enter. If `run` closes the field, the focus moves to a button, which the same
 * key press would activate without `preventDefault`. Ignores a key that is still down from before the field opened.
 */
export const createEnterHandler = (run: () => void) => (event: KeyboardEvent) => {
  if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
  event.preventDefault();
  if (!event.repeat) run();
};

/**
 * Ignores Enter and Space on a button while the user still holds the key that opened the button's dialog. The key's
 * repetitions would press the button.
 */
export function ignoreHeldKey(event: KeyboardEvent) {
  if (event.repeat && /^(Enter| )$/.test(event.key)) event.preventDefault();
}
