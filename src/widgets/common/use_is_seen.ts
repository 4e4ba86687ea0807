import { useSyncExternalStore } from "react";
import { find, the } from "../../config/registry.ts";
import type { DrawerSection } from "../../models/drawer_section.ts";
import { useOpenPage } from "./open_page.ts";

function onVisibility(tell: () => void) {
  document.addEventListener("visibilitychange", tell);
  return () => document.removeEventListener("visibilitychange", tell);
}

/** Whether the whole app is out of sight: another window, another tab or a dark screen. */
export const useIsHidden = (): boolean => useSyncExternalStore(onVisibility, () => document.hidden);

/** Whether the player sees the section that the view stands in, or the page over one. For observers. */
export function useIsSeen(section: DrawerSection): boolean {
  const { id } = useOpenPage();
  const isHidden = useIsHidden();
  const browser = find("WebViewProvider");
  const isCovered = browser?.browserShowInForeground === true && !browser.webViewSplitActive;
  const isOnTop = the("Navigation").pages.at(-1)?.id === id;
  return !isHidden && !isCovered && isOnTop && (id !== undefined || the("DrawerPageState").section === section);
}
