import { type RefObject, useEffect, useMemo } from "react";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Ignores Enter on this element for half a second. After closing a dialog by Enter, a second press would open it again.
 */
async function ignoreEnterBriefly(element: HTMLElement) {
  // Compares the target, as the element may be the page's body, which contains the next dialog.
  const ignoreEnter = (event: KeyboardEvent) =>
    event.key === "Enter" && event.target === element && event.preventDefault();
  element.addEventListener("keydown", ignoreEnter);
  await pauseAfterButtonChange();
  element.removeEventListener("keydown", ignoreEnter);
}

/**
 * Gives the focus back to the element that had it before a dialog or field opened. Restores `:focus-visible` as well:
 * browsers would otherwise draw a focus ring around an element that was tapped. `rerenderedElement` is the same element
 * if it was removed and rendered again meanwhile.
 */
export function useRestoreFocus(isOpen: boolean, rerenderedElement?: RefObject<HTMLElement | null>) {
  const previousFocus = useMemo(() => {
    const element = document.activeElement;
    return isOpen && element instanceof HTMLElement
      ? { element, focusVisible: element.matches(":focus-visible") }
      : undefined;
  }, [isOpen]);
  useEffect(
    () => () => {
      const options: FocusOptions & { focusVisible?: boolean } = { focusVisible: previousFocus?.focusVisible };
      const element = previousFocus?.element.isConnected ? previousFocus.element : rerenderedElement?.current;
      if (!element) return;
      element.focus(options);
      unawaited(ignoreEnterBriefly(element), "focus");
    },
    [previousFocus, rerenderedElement],
  );
}
