import { createContext, useContext, useSyncExternalStore } from "react";
import { find, the } from "../../config/registry.ts";

/** Of the section's tabs, which all stay alive, this one is chosen. */
export const IsChosenTab = createContext(true);

function onVisibility(tell: () => void) {
  document.addEventListener("visibilitychange", tell);
  return () => document.removeEventListener("visibilitychange", tell);
}

/** Whether the player sees the tab that the view stands in. For observers. */
export function useIsInFront(): boolean {
  const isChosen = useContext(IsChosenTab);
  const isHidden = useSyncExternalStore(onVisibility, () => document.hidden);
  const browser = find("WebViewProvider");
  const isCovered = browser?.browserShowInForeground === true && !browser.webViewSplitActive;
  return (
    isChosen &&
    !isHidden &&
    !isCovered &&
    the("DrawerPageState").section === "chaining" &&
    the("Navigation").pages.length === 0
  );
}
