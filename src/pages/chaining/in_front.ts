import { createContext, useContext } from "react";
import { useIsSeen } from "../../widgets/common/use_is_seen.ts";

/** Of the section's tabs, which all stay alive, this one is chosen. */
export const IsChosenTab = createContext(true);

/** Whether the player sees the tab that the view stands in. For observers. */
export function useIsInFront(): boolean {
  const isSeen = useIsSeen("chaining");
  return useContext(IsChosenTab) && isSeen;
}
