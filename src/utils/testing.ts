import { onTestFinished, vi } from "vitest";
import { setToastRenderer, type ToastRequest } from "./toasts.ts";

/**
 * Records the toasts that are shown until the test ends, each as converted by `take`. `close` is called when the app
 * closes a toast.
 */
export function recordToasts<T>(take: (toast: ToastRequest) => T, close?: (told: T) => void): T[] {
  const heard: T[] = [];
  setToastRenderer((toast) => {
    const told = take(toast);
    heard.push(told);
    return () => close?.(told);
  });
  onTestFinished(() => setToastRenderer(undefined));
  return heard;
}

/** Provides a `sessionStorage` for a test that runs in Node. */
export function stubSessionStorage() {
  const kept = new Map<string, string>();
  vi.stubGlobal("sessionStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
}
