import { createAtom } from "mobx";
import { observer } from "mobx-react-lite";
import { createContext, createElement, type ReactNode, useContext, useSyncExternalStore } from "react";
import { find, the } from "../../config/registry.ts";
import type { DrawerSection } from "../../models/drawer_section.ts";

function listenToVisibility(onStoreChange: () => void) {
  document.addEventListener("visibilitychange", onStoreChange);
  return () => document.removeEventListener("visibilitychange", onStoreChange);
}

let stopListening: (() => void) | undefined;
const visibilityAtom = createAtom(
  "visibility of the app",
  () => {
    stopListening = listenToVisibility(() => visibilityAtom.reportChanged());
  },
  () => stopListening?.(),
);

/** Returns the same as `useIsAppHidden`, as an observable value. */
export function isAppHidden(): boolean {
  visibilityAtom.reportObserved();
  return document.hidden;
}

/** Returns whether the whole app is invisible: behind another window or tab, or because the screen is off. */
export const useIsAppHidden = (): boolean => useSyncExternalStore(listenToVisibility, () => document.hidden);

const IsInFrontContext = createContext(true);

/**
 * Returns whether the drawer section, page or tab that contains this view is in front: neither another one nor the
 * browser covers it. A dialog over it doesn't count.
 */
export const useIsPageInFront = () => useContext(IsInFrontContext);

/** Returns whether the user sees the drawer section, page or tab that contains this view. */
export function useIsPageVisible(): boolean {
  const isHidden = useIsAppHidden();
  return useIsPageInFront() && !isHidden;
}

interface InFrontProviderProps {
  isInFront: boolean;
  children: ReactNode;
}

/**
 * Tells the views inside whether they are in front. Surrounds everything that stays mounted while something else covers
 * it. If one of several nested providers is covered, all views inside are.
 */
export function InFrontProvider({ isInFront, children }: InFrontProviderProps) {
  const isOuterInFront = useIsPageInFront();
  return createElement(IsInFrontContext, { value: isInFront && isOuterInFront }, children);
}

/** Returns whether the browser covers the app, which it doesn't in split screen. Only for `observer` components. */
export function isBrowserOverApp(): boolean {
  const browser = find("WebViewProvider");
  return browser?.browserShowInForeground === true && !browser.webViewSplitActive;
}

/** Tells the views of a drawer section whether the section is in front. */
export const SectionInFrontProvider = observer(
  ({ section, children }: { section: DrawerSection; children: ReactNode }) => {
    const isCurrentSection = the("DrawerPageState").currentSection === section;
    const isInFront = isCurrentSection && the("Navigation").currentRouteHasDrawer && !isBrowserOverApp();
    return createElement(InFrontProvider, { isInFront, children });
  },
);
