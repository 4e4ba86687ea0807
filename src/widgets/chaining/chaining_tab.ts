import { createContext, useEffect } from "react";
import { the } from "../../config/registry.ts";

/** Context of a tab in the chaining section: whether it is the selected one. All tabs of the section stay mounted. */
export const IsSelectedTabContext = createContext(true);

/**
 * Calls `onLeave` when the user leaves the chaining section for another one, since its tabs stay mounted then. Another
 * tab or the browser in front doesn't count as leaving. `onLeave` must stay the same function, because a new one
 * causes a call. Only for `observer` components.
 */
export function useOnLeaveSection(onLeave: () => void) {
  const isSectionOpen = the("DrawerPageState").currentSection === "chaining";
  useEffect(() => (isSectionOpen ? onLeave : undefined), [isSectionOpen, onLeave]);
}
