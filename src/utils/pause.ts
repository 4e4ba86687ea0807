import { taskTicker } from "./clock.ts";

/** Waits for this many seconds, also while the page is hidden. An abort ends the wait early without an error. */
export function pauseForSeconds(seconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((done) => {
    if (signal?.aborted) {
      done();
      return;
    }
    const endPause = () => {
      cancelTimer();
      clearTimeout(timer);
      signal?.removeEventListener("abort", endPause);
      done();
    };
    const cancelTimer = taskTicker.runEverySeconds(Math.ceil(seconds), endPause);
    // Uses a timer for fractions of a second, because the ticker only knows whole seconds. In hidden pages, where
    // timers are slow, the ticker ends the wait.
    const timer = Number.isInteger(seconds) ? undefined : setTimeout(endPause, seconds * 1000);
    signal?.addEventListener("abort", endPause);
  });
}

/**
 * Time that the user needs to notice a change on the screen, such as a question, or a button that now does something
 * else. An earlier tap there is probably the second one of a double tap.
 */
export const minNoticeMs = 500;

/**
 * Whether a tap can be the answer to a question that has been on the screen since `askedAt`. Both times are by
 * `performance.now()`, and in the `timeStamp` of the tap's event: a busy device may deliver the event much later.
 */
export const isLateEnoughToAnswer = (askedAt: number, tappedAt = performance.now()): boolean =>
  tappedAt - askedAt > minNoticeMs;

/**
 * Waits until the user has noticed that a button now does the opposite, e.g. "remove" instead of "add". The button
 * ignores taps until then, because the user may be tapping twice.
 */
export const pauseAfterButtonChange = () => pauseForSeconds(minNoticeMs / 1000);
