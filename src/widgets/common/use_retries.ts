import { useEffect } from "react";
import { taskTicker } from "../../utils/clock.ts";

const retryIntervalSeconds = 30;

/**
 * Calls `load` every 30 seconds while `isDue` is true. For data that couldn't be loaded, on a page that the user is
 * looking at.
 */
export function useRetryEvery30Seconds(isDue: boolean, load: () => unknown) {
  useEffect(() => (isDue ? taskTicker.runEverySeconds(retryIntervalSeconds, load) : undefined), [isDue, load]);
}
