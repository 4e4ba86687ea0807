import { useEffect, useState } from "react";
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
