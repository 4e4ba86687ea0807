/*
 * Counts taps on an element with a MultiTapDetector, whose delayed result is brought forward by a
 * click outside that element.
 */
import { useEffect, useRef } from "react";
import { MultiTapDetector } from "../../../utils/multi_tap_detector.ts";

/**
 * Returns a click handler that reports the number of quick successive taps. A tap elsewhere reports pending ones at
 * once.
 */
export function useTapCounter(onTaps: (taps: number) => void) {
  const tapDetector = useRef(new MultiTapDetector());
  const lastTappedElement = useRef<Element>(null);
  const latestCallback = useRef(onTaps);
  // Updated on each render, so a delayed report calls the newest callback and not the one from the
  // time of the tap.
  latestCallback.current = onTaps;
  useEffect(() => {
    const reportPendingTaps = ({ target }: Event) =>
      !lastTappedElement.current?.contains(target as Node) && tapDetector.current.reportNow();
    // The capture phase comes before the click handlers of the tapped element, so pending taps are
    // reported first.
    window.addEventListener("click", reportPendingTaps, { capture: true });
    return () => {
      window.removeEventListener("click", reportPendingTaps, { capture: true });
      tapDetector.current.cancelReport();
    };
  }, []);
  return ({ timeStamp, currentTarget }: { timeStamp: number; currentTarget: Element }) => {
    lastTappedElement.current = currentTarget;
    tapDetector.current.onTap((taps) => latestCallback.current(taps), timeStamp);
  };
}
