import type { KeyboardEvent } from "react";

/** A field's Enter. What closes the field gives the focus back to a button, which the same key would press. */
export const onEnter = (run: () => void) => (event: KeyboardEvent) => {
  if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
  event.preventDefault();
  run();
};
