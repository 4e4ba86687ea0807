import { createContext, useContext, useEffect } from "react";
import type { DialogResult } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";

interface PageIdAndCloseFunction<A> {
  /** Undefined for a drawer section. */
  id: number | undefined;
  /** Whether `Navigation` has opened this as a dialog. */
  isDialog?: boolean;
  /** Closes the page or dialog and passes the result to the code that opened it. */
  close(answer?: A): void;
}

export const PageHandleContext = createContext<PageIdAndCloseFunction<unknown>>({
  id: undefined,
  close: () => undefined,
});

/**
 * Returns the id of the page or dialog that contains this view, and the function that closes it. Pages with a result
 * pass their name: `usePageHandle<"UnsavedTextDialog">()`.
 */
export const usePageHandle = <N = undefined>() =>
  useContext(PageHandleContext) as PageIdAndCloseFunction<DialogResult<N>>;

/** Calls `onBack` on a "back" gesture or key while this page is the topmost one. */
export function useBackHandlerWhileOnTop(id: number | undefined, onBack: () => void) {
  useEffect(() => {
    if (id === undefined) return;
    return the("SettingsProvider").goBackRequests.listen(() => {
      if (the("Navigation").pages.at(-1)?.id === id) onBack();
    });
  }, [id, onBack]);
}
