import { useEffect, useRef } from "react";
import { MultiTapDetector } from "../../../utils/multi_tap_detector.ts";

/**
 * Returns a click handler that reports the number of quick successive taps. A tap elsewhere reports pending ones at
 * once.
 */
export function useTapCounter(onTaps: (taps: number) => void) {
  const detector = useRef(new MultiTapDetector());
  const lastTappedElement = useRef<Element>(null);
  const latest = useRef(onTaps);
  latest.current = onTaps;
  useEffect(() => {
    const settle = ({ target }: Event) =>
      !lastTappedElement.current?.contains(target as Node) && detector.current.reportNow();
    window.addEventListener("click", settle, { capture: true });
    return () => {
      window.removeEventListener("click", settle, { capture: true });
      detector.current.stop();
    };
  }, []);
  return ({ timeStamp, currentTarget }: { timeStamp: number; currentTarget: Element }) => {
    lastTappedElement.current = currentTarget;
    detector.current.onTap((taps) => latest.current(taps), timeStamp);
  };
}
