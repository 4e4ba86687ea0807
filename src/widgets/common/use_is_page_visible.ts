import { useSyncExternalStore } from "react";
import { find, the } from "../../config/registry.ts";
import type { DrawerSection } from "../../models/drawer_section.ts";
import { usePageHandle } from "./page_handle.ts";

function listenToVisibility(onStoreChange: () => void) {
  document.addEventListener("visibilitychange", onStoreChange);
  return () => document.removeEventListener("visibilitychange", onStoreChange);
}

/** Returns whether the whole app is invisible: behind another window or tab, or because the screen is off. */
export const useIsAppHidden = (): boolean => useSyncExternalStore(listenToVisibility, () => document.hidden);

/**
 * Returns whether the page that contains this view is in front of the app's other pages and not covered by the browser:
 * the given drawer section or a page over it. Only for `observer` components.
 */
export function useIsPageInFront(section: DrawerSection): boolean {
  const { id } = usePageHandle();
  const browser = find("WebViewProvider");
  const isCovered = browser?.browserShowInForeground === true && !browser.webViewSplitActive;
  const isOnTop = the("Navigation").pages.at(-1)?.id === id;
  return !isCovered && isOnTop && (id !== undefined || the("DrawerPageState").currentSection === section);
}

/** Returns whether the user sees the page that contains this view. Only for `observer` components. */
export function useIsPageVisible(section: DrawerSection): boolean {
  const isHidden = useIsAppHidden();
  return useIsPageInFront(section) && !isHidden;
}
