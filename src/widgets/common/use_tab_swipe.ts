import { type TouchEvent, useRef } from "react";

const minSwipePx = 60;

/** Returns touch handlers for the content below a tab bar. A sideways swipe switches to the next or previous tab. */
export function useTabSwipe<T>(tabs: readonly T[], selectedTab: T, onChange: (tab: T) => void) {
  const touchStart = useRef<{ clientX: number; clientY: number } | null>(null);
  return {
    onTouchStart({ touches, target, currentTarget }: TouchEvent) {
      const touchedElement = target as Element;
      // Ignores touches on sliders, which use sideways movements themselves, and touches in a dialog over the tabs,
      // which also reach this handler through React.
      const canSwipe =
        touches.length === 1 && currentTarget.contains(touchedElement) && !touchedElement.closest(".MuiSlider-root");
      touchStart.current = canSwipe ? touches[0]! : null;
    },
    onTouchEnd({ changedTouches }: TouchEvent) {
      if (!touchStart.current) return;
      const x = changedTouches[0]!.clientX - touchStart.current.clientX;
      const y = changedTouches[0]!.clientY - touchStart.current.clientY;
      touchStart.current = null;
      if (Math.abs(x) < minSwipePx || Math.abs(x) < 2 * Math.abs(y)) return;
      const newTab = tabs[tabs.indexOf(selectedTab) + (x < 0 ? 1 : -1)];
      if (newTab !== undefined) onChange(newTab);
    },
  };
}
