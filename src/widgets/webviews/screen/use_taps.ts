import { useEffect, useRef } from "react";
import { MultiTapDetector } from "../../../utils/multi_tap_detector.ts";

/** A click handler that tells how many taps came together. */
export function useTaps(onTaps: (taps: number) => void) {
  const detector = useRef(new MultiTapDetector());
  const latest = useRef(onTaps);
  latest.current = onTaps;
  useEffect(() => () => detector.current.stop(), []);
  return ({ timeStamp }: { timeStamp: number }) => detector.current.onTap((taps) => latest.current(taps), timeStamp);
}
