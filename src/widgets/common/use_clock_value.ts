import { useSyncExternalStore } from "react";
import { clock, taskTicker } from "../../utils/clock.ts";

/**
 * Returns a value that depends on the current time, such as "is it over?". The view renders again only when the value
 * changes.
 */
export function useClockValue<T extends string | number | boolean | null | undefined>(getValue: (now: number) => T): T {
  return useSyncExternalStore(listenToClock, () => getValue(clock.now()));
}

function listenToClock(onStoreChange: () => void) {
  const unsubscribers = [taskTicker.runEverySeconds(1, onStoreChange), clock.addAdjustmentListener(onStoreChange)];
  return () => {
    for (const stop of unsubscribers) stop();
  };
}
