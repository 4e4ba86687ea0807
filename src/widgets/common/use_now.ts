import { useEffect, useState, useSyncExternalStore } from "react";
import { clock, ticker } from "../../utils/clock.ts";

/** The clock's time, anew each second. Only what ticks may use it: the view is drawn each time. */
export function useNow(): number {
  const [now, setNow] = useState(() => clock.now());
  useEffect(() => {
    const update = () => setNow(clock.now());
    const stops = [ticker.every(1, update), clock.onMoved(update)];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return now;
}

/** What the clock says about something, such as "is it over?". The view is drawn anew only when the answer changes. */
export function useOnClock<T extends string | number | boolean | null>(read: (now: number) => T): T {
  return useSyncExternalStore(onTick, () => read(clock.now()));
}

function onTick(tell: () => void) {
  const stops = [ticker.every(1, tell), clock.onMoved(tell)];
  return () => {
    for (const stop of stops) stop();
  };
}
