import { useSyncExternalStore } from "react";
import { clock, ticker } from "../../utils/clock.ts";

/**
 * Returns a value that depends on the current time, such as "is it over?". The view renders again only when the value
 * changes.
 */
export function useClockValue<T extends string | number | boolean | null | undefined>(read: (now: number) => T): T {
  return useSyncExternalStore(listenToClock, () => read(clock.now()));
}

function listenToClock(tell: () => void) {
  const stops = [ticker.every(1, tell), clock.onChanged(tell)];
  return () => {
    for (const stop of stops) stop();
  };
}
