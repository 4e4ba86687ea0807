import { useEffect, useMemo } from "react";

/**
 * Gives the focus back to what had it when this opened, in the way it had it: a browser would put a ring round what a
 * finger tapped, as soon as something was typed in between.
 */
export function useFocusBack(isOpen: boolean) {
  const before = useMemo(() => {
    const element = document.activeElement;
    return isOpen && element instanceof HTMLElement
      ? { element, focusVisible: element.matches(":focus-visible") }
      : undefined;
  }, [isOpen]);
  useEffect(
    () => () => {
      const options: FocusOptions & { focusVisible?: boolean } = { focusVisible: before?.focusVisible };
      before?.element.focus(options);
    },
    [before],
  );
}
