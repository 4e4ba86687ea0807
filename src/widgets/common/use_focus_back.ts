import { type RefObject, useEffect, useMemo } from "react";
import { untilSeen } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Whoever has closed it by Enter may press once more, which would open it again. */
async function ignoreHastyEnter(element: HTMLElement) {
  const ignore = (event: KeyboardEvent) => event.key === "Enter" && event.preventDefault();
  element.addEventListener("keydown", ignore);
  await untilSeen();
  element.removeEventListener("keydown", ignore);
}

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
      if (!element) return;
      element.focus(options);
      unawaited(ignoreHastyEnter(element), "focus");
    },
    [before, drawnAnew],
  );
}
