import { onTestFinished, vi } from "vitest";
import { setToastRenderer, type ToastRequest } from "./toasts.ts";

/**
 * Records the toasts that are shown until the test ends, each as converted by `convertToast`. `close` is called when
 * the app closes a toast.
 */
export function recordToasts<T>(convertToast: (toast: ToastRequest) => T, close?: (convertedToast: T) => void): T[] {
  const recordedToasts: T[] = [];
  setToastRenderer((toast) => {
    const convertedToast = convertToast(toast);
    recordedToasts.push(convertedToast);
    return () => close?.(convertedToast);
  });
  onTestFinished(() => setToastRenderer(undefined));
  return recordedToasts;
}

/** Provides a `sessionStorage` for a test that runs in Node. */
export const stubSessionStorage = () => stubBrowserStorage("sessionStorage");
/** Provides a `localStorage` for a test that runs in Node. Returns the stored texts by key. */
export const stubLocalStorage = () => stubBrowserStorage("localStorage");

function stubBrowserStorage(name: "sessionStorage" | "localStorage") {
  const storedTexts = new Map<string, string>();
  vi.stubGlobal(name, {
    getItem: (key: string) => storedTexts.get(key) ?? null,
    setItem: (key: string, text: string) => storedTexts.set(key, text),
    removeItem: (key: string) => storedTexts.delete(key),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  return storedTexts;
}
