import { onTestFinished, vi } from "vitest";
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

/** The player's browser tab, which keeps its storage when the page loads anew. */
export function browserTab() {
  const kept = new Map<string, string>();
  vi.stubGlobal("sessionStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
}
