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
      signal?.removeEventListener("abort", end);
      done();
    };
    const stop = ticker.every(seconds, end);
    signal?.addEventListener("abort", end);
  });
}
