import { onTestFinished, vi } from "vitest";
import { setToaster, type ToastRequest } from "./toasts.ts";

/**
 * What the player is told in toasts from now on until the test ends, of each what `take` gives. `close`: one is closed by
 * whoever showed it.
 */
export function hearToasts<T>(take: (toast: ToastRequest) => T, close?: (told: T) => void): T[] {
  const heard: T[] = [];
  setToaster((toast) => {
    const told = take(toast);
    heard.push(told);
    return () => close?.(told);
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
