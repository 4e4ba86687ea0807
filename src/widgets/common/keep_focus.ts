import type { MouseEvent } from "react";

/**
 * Handler for `onMouseDown` that leaves the focus in the field where the user is typing when they press this element. A
 * phone's keyboard stays open, too.
 */
export const keepFocus = (event: MouseEvent) => event.preventDefault();
