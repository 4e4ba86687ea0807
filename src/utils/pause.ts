import { ticker } from "./clock.ts";

/** Waits so many seconds, also while the page is hidden; an abort ends the wait early. */
export function pause(seconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((done) => {
    if (signal?.aborted) {
      done();
      return;
    }
    const end = () => {
      stop();
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      done();
    };
    const stop = ticker.every(Math.ceil(seconds), end);
    // The ticker knows whole seconds only. Where the browser slows a timer, the next beat ends the wait.
    const timer = Number.isInteger(seconds) ? undefined : setTimeout(end, seconds * 1000);
    signal?.addEventListener("abort", end);
  });
}

/** A button that has just come to do the opposite takes no tap until the player has seen that: they may be tapping again. */
export const untilSeen = () => pause(0.5);
