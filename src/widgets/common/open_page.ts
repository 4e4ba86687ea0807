import { createContext, useContext } from "react";

interface OpenPageHandle {
  /** Absent for a drawer section. */
  id: number | undefined;
  /** Closes the page over the section and gives its opener the result. */
  close(result?: unknown): void;
}

export const OpenPageContext = createContext<OpenPageHandle>({ id: undefined, close: () => undefined });

/** The page that this view stands in. */
export const useOpenPage = () => useContext(OpenPageContext);
