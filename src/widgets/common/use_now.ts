import { useSyncExternalStore } from "react";
import { clock, ticker } from "../../utils/clock.ts";

/** What the clock says about something, such as "is it over?". The view is drawn anew only when the answer changes. */
export function useOnClock<T extends string | number | boolean | null | undefined>(read: (now: number) => T): T {
  return useSyncExternalStore(onTick, () => read(clock.now()));
}

function onTick(tell: () => void) {
  const stops = [ticker.every(1, tell), clock.onMoved(tell)];
  return () => {
    for (const stop of stops) stop();
  };
}
