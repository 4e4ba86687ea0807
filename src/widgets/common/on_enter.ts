import type { KeyboardEvent } from "react";

/**
 * Returns a handler that calls `run` on Enter. If `run` closes the field, the focus moves to a button, which the same
 * key press would activate without `preventDefault`.
 */
export const createEnterHandler = (run: () => void) => (event: KeyboardEvent) => {
  if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
  event.preventDefault();
  run();
};
