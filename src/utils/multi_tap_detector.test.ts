import { expect, test, vi } from "vitest";
import { MultiTapDetector } from "./multi_tap_detector.ts";

test.each([
  ["one tap", [0], [1]],
  ["two in a row", [0, 200], [2]],
  ["three in a row without waiting", [0, 150, 300], [3]],
  ["two apart", [0, 600], [1, 1]],
  ["a fourth tap as a new series", [0, 100, 200, 300], [3, 1]],
])("counts %s", (_, taps, expectedCounts) => {
  vi.useFakeTimers();
  const reportedCounts: number[] = [];
  const detector = new MultiTapDetector();
  let now = 0;
  for (const tap of taps) {
    vi.advanceTimersByTime(tap - now);
    now = tap;
    detector.onTap((count) => reportedCounts.push(count));
  }
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect(reportedCounts).toEqual(expectedCounts);
});

test.each([
  ["a double tap", [0, 200], [2]],
  ["two taps apart", [0, 500], [1, 1]],
  ["a double tap and another one", [0, 200, 700], [2, 1]],
])("%s is counted correctly on a device that delivers the taps late", (_, taps, expectedCounts) => {
  vi.useFakeTimers();
  const reportedCounts: number[] = [];
  const detector = new MultiTapDetector();
  const testStart = performance.now();
  for (const [index, tap] of taps.entries()) {
    // Lets time pass without firing any timer before the waiting taps are delivered.
    if (index > 0) vi.spyOn(performance, "now").mockReturnValue(testStart + 2000 * index);
    detector.onTap((count) => reportedCounts.push(count), testStart + tap);
  }
  vi.advanceTimersByTime(1000);
  vi.restoreAllMocks();
  vi.useRealTimers();
  expect(reportedCounts).toEqual(expectedCounts);
});
