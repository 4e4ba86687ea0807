import { type RefObject, useEffect, useMemo } from "react";

/**
 * Gives the focus back to what had it when this opened, in the way it had it: a browser would put a ring round what a
 * finger tapped, as soon as something was typed in between. `drawnAnew` is that element again, where it was away meanwhile.
 */
export function useFocusBack(isOpen: boolean, drawnAnew?: RefObject<HTMLElement | null>) {
  const before = useMemo(() => {
    const element = document.activeElement;
    return isOpen && element instanceof HTMLElement
      ? { element, focusVisible: element.matches(":focus-visible") }
      : undefined;
  }, [isOpen]);
  useEffect(
    () => () => {
      const options: FocusOptions & { focusVisible?: boolean } = { focusVisible: before?.focusVisible };
      const element = before?.element.isConnected ? before.element : drawnAnew?.current;
      element?.focus(options);
    },
    [before, drawnAnew],
  );
}
