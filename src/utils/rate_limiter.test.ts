import { expect, test, vi } from "vitest";
import { RateLimiter } from "./rate_limiter.ts";

test("allows a burst of actions, then one per interval, and a full burst again after a pause", () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(50);
  const rateLimiter = new RateLimiter(3, 1000);
  const tryFourTimes = () => Array.from({ length: 4 }, () => rateLimiter.tryAcquire());
  expect(tryFourTimes()).toEqual([true, true, true, false]);
  now.mockReturnValue(1050);
  expect(tryFourTimes()).toEqual([true, false, false, false]);
  now.mockReturnValue(9000);
  expect(tryFourTimes()).toEqual([true, true, true, false]);
  now.mockRestore();
});
