import { createContext, useContext, useEffect } from "react";
import { the } from "../../config/registry.ts";
import { useIsPageVisible } from "../common/use_is_page_visible.ts";

/** Of the section's tabs, which all stay alive, this one is chosen. */
export const IsChosenTab = createContext(true);

/**
 * Ends what the view does for the player once they go to another tab or section, where it stays alive. What only covers
 * it, such as the browser, ends nothing. For observers.
 */
export function useOnLeave(end: () => void) {
  const isOpen = useContext(IsChosenTab) && the("DrawerPageState").section === "chaining";
  useEffect(() => (isOpen ? end : undefined), [isOpen, end]);
}

/** Whether the player sees the tab that the view stands in. For observers. */
export function useIsInFront(): boolean {
  const isSeen = useIsPageVisible("chaining");
  return useContext(IsChosenTab) && isSeen;
}
