/*
 * Checks with fake timers that a toast is saved for a reload only during its first 2000 ms.
 */
import { expect, test, vi } from "vitest";
import { recordToasts, stubSessionStorage } from "../utils/testing.ts";
import { showToastSurvivingReload, takeSavedToasts } from "./reload_client.ts";

test("shows a toast again after a reload, unless the user had time to read it", () => {
  vi.useFakeTimers();
  stubSessionStorage();
  const shownToasts = recordToasts((toast) => toast);
  const toasts = ["Revive requested!", "Not set", "Could not complete download"].map((text) => ({ text }));
  showToastSurvivingReload(toasts[0]!);
  vi.advanceTimersByTime(1500);
  showToastSurvivingReload(toasts[1]!);
  vi.advanceTimersByTime(500);
  // At 2000 ms the first toast has expired, while the second, saved at 1500 ms, stays until 3500
  // ms. Taking the list also empties it.
  expect(takeSavedToasts()).toEqual([toasts[1]]);
  expect(takeSavedToasts()).toEqual([]);
  showToastSurvivingReload(toasts[2]!);
  vi.advanceTimersByTime(2000);
  expect(takeSavedToasts()).toEqual([]);
  expect(shownToasts).toEqual(toasts);
  vi.useRealTimers();
});
