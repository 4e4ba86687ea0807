import { createContext, useContext, useEffect } from "react";
import type { AnswerOf } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";

interface OpenPageHandle<A> {
  /** Absent for a drawer section. */
  id: number | undefined;
  /** Closes the page or dialog and gives its opener the answer. */
  close(answer?: A): void;
}

export const OpenPageContext = createContext<OpenPageHandle<unknown>>({ id: undefined, close: () => undefined });

/** The page that this view stands in. One that answers says its name: `useOpenPage<"PageDialog">()`. */
export const useOpenPage = <N = undefined>() => useContext(OpenPageContext) as OpenPageHandle<AnswerOf<N>>;

/** What "back" does while this page is the last one that was opened. */
export function useGoBack(id: number | undefined, back: () => void) {
  useEffect(() => {
    if (id === undefined) return;
    return the("SettingsProvider").goBackRequests.listen(() => {
      if (the("Navigation").pages.at(-1)?.id === id) back();
    });
  }, [id, back]);
}
