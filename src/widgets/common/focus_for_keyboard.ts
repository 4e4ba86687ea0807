/** Focuses an element of a dialog that has just opened, so that keys work at once. Phones draw no focus ring. */
export function focusForKeyboard(element: HTMLElement | null | undefined) {
  const focusVisible = !window.matchMedia("(pointer: coarse)").matches;
  const options: FocusOptions & { focusVisible?: boolean } = { preventScroll: true, focusVisible };
  element?.focus(options);
}
