import { onTestFinished } from "vitest";
import { setToaster, type ToastRequest } from "./toasts.ts";

/** What the player is told in toasts from now on until the test ends, of each what `take` gives. */
export function hearToasts<T>(take: (toast: ToastRequest) => T): T[] {
  const heard: T[] = [];
  setToaster((toast) => {
    heard.push(take(toast));
    return () => undefined;
  });
  onTestFinished(() => setToaster(undefined));
  return heard;
}
