import { type RefObject, useEffect, useMemo } from "react";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Ignores Enter on this element for half a second. After closing a dialog by Enter, a second press would open it again.
 */
export async function ignoreEnterBriefly(element: HTMLElement) {
  // Compares the target, as the element may be the page's body, which contains the next dialog.
  const ignoreEnter = (event: KeyboardEvent) =>
    event.key === "Enter" && event.target === element && event.preventDefault();
  element.addEventListener("keydown", ignoreEnter);
  await pauseAfterButtonChange();
  element.removeEventListener("keydown", ignoreEnter);
}

/**
 * Returns a function that gives the focus back to the element that has it now. Restores `:focus-visible` as well:
 * browsers would otherwise draw a focus ring around an element that was tapped. `rerenderedElement` is the same element
 * if it was removed and rendered again meanwhile.
 */
export function rememberFocus() {
  const focusedElement = document.activeElement;
  const options: FocusOptions & { focusVisible?: boolean } = {
    focusVisible: focusedElement?.matches(":focus-visible"),
  };
  return (rerenderedElement?: HTMLElement | null) => {
    const element =
      focusedElement instanceof HTMLElement && focusedElement.isConnected ? focusedElement : rerenderedElement;
    if (!element) return;
    element.focus(options);
    unawaited(ignoreEnterBriefly(element), "focus");
  };
}

/** Whether a web page has the focus and an on-screen keyboard may be open, whose keys the app can't ignore. */
const isWebPageFocusedOnPhone = () =>
  Boolean(document.activeElement?.closest(".k-picture")) && window.matchMedia("(pointer: coarse)").matches;

/**
 * Gives the focus back to the element that had it before a dialog or field opened. See `rememberFocus`. On phones, web
 * pages don't get it back: they would also get what the user types on after Enter has closed the dialog.
 */
export function useRestoreFocus(isOpen: boolean, rerenderedElement?: RefObject<HTMLElement | null>) {
  const restoreFocus = useMemo(() => (isOpen && !isWebPageFocusedOnPhone() ? rememberFocus() : undefined), [isOpen]);
  useEffect(() => () => restoreFocus?.(rerenderedElement?.current), [restoreFocus, rerenderedElement]);
}
