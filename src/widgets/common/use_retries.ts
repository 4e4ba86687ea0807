import { useEffect } from "react";
import { ticker } from "../../utils/clock.ts";

const retryIntervalSeconds = 30;

/**
 * Calls `load` every 30 seconds while `isDue` is true. For data that couldn't be loaded, on a page that the user is
 * looking at.
 */
export function useRetries(isDue: boolean, load: () => unknown) {
  useEffect(() => (isDue ? ticker.everySeconds(retryIntervalSeconds, load) : undefined), [isDue, load]);
}
