import { expect, test, vi } from "vitest";
import { MultiTapDetector } from "./multi_tap_detector.ts";

test.each([
  ["one tap", [0], [1]],
  ["two in a row", [0, 200], [2]],
  ["three in a row, told at once", [0, 150, 300], [3]],
  ["two apart", [0, 600], [1, 1]],
  ["the fourth begins anew", [0, 100, 200, 300], [3, 1]],
])("%s", (_, taps, told) => {
  vi.useFakeTimers();
  const heard: number[] = [];
  const detector = new MultiTapDetector();
  let now = 0;
  for (const tap of taps) {
    vi.advanceTimersByTime(tap - now);
    now = tap;
    detector.onTap((count) => heard.push(count));
  }
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect(heard).toEqual(told);
});
