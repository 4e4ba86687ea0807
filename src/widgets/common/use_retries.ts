import { useEffect } from "react";
import { ticker } from "../../utils/clock.ts";

const retrySeconds = 30;

/** Asks again and again while something is missing or old because nobody answered, and the player looks at it. */
export function useRetries(isDue: boolean, ask: () => unknown) {
  useEffect(() => (isDue ? ticker.every(retrySeconds, ask) : undefined), [isDue, ask]);
}
