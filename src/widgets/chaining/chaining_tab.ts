import { createContext, useContext, useEffect } from "react";
import { the } from "../../config/registry.ts";
import { useIsPageVisible } from "../common/use_is_page_visible.ts";

/** Context of a tab in the chaining section: whether it is the selected one. All tabs of the section stay mounted. */
export const IsSelectedTabContext = createContext(true);

/**
 * Calls `end` when the user goes to another tab or section, since the view stays mounted then. Being covered, for
 * example by the browser, doesn't count as leaving. Only for `observer` components.
 */
export function useOnLeaveTab(end: () => void) {
  const isOpen = useContext(IsSelectedTabContext) && the("DrawerPageState").section === "chaining";
  useEffect(() => (isOpen ? end : undefined), [isOpen, end]);
}

/** Returns whether the user sees the tab that contains this view. Only for `observer` components. */
export function useIsTabVisible(): boolean {
  const isSeen = useIsPageVisible("chaining");
  return useContext(IsSelectedTabContext) && isSeen;
}
