/*
 * Checks when the anonymous sign-in tries again, how long it pauses, when it reports a crash, and
 * how the current user is read. The sign-in and crash-report mocks are shared, so beforeEach
 * clears them and puts them into a new test platform. A test first gives the sign-in mock its
 * behaviour, then calls runSignIn, which wraps that behaviour to record times and lets fake timers
 * skip the pauses.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { firebaseAuth } from "./auth_service.ts";

let device: TestPlatform;
const signIn = vi.fn<() => Promise<{ uid: string }>>();
const crashReport = vi.fn(async () => undefined);
beforeEach(async () => {
  device = await createTestPlatform();
  device.cloud.signInAnonymously = signIn;
  device.telemetry.sendCrashReport = crashReport;
  signIn.mockReset();
  crashReport.mockClear();
  vi.useFakeTimers();
});
afterEach(async () => {
  vi.useRealTimers();
  await device.end();
});

/**
 * Runs a sign-in. Returns its result, the time of each attempt in ms since the start, and the number of crash reports.
 */
async function runSignIn(options?: { isAppUpdate?: boolean; maxRetries?: number }) {
  const startTimeMs = Date.now();
  const attemptTimesMs: number[] = [];
  const originalSignIn = signIn.getMockImplementation()!;
  signIn.mockImplementation(() => {
    attemptTimesMs.push(Date.now() - startTimeMs);
    return originalSignIn();
  });
  const result = firebaseAuth.signInAnon(options);
  // Must run before the result is awaited: the pauses use fake timers, so nothing else would end
  // them.
  await vi.runAllTimersAsync();
  return { user: await result, tried: attemptTimesMs, reports: crashReport.mock.calls.length };
}
const createFailure = (text: string) => () => Promise.reject(new Error(text));

// The pause after attempt i is i * 500 ms, hence 500 and 1500. After an update, i * 1000 ms
// precede attempt i too: 500 + 2000 = 2500, then 2500 + 1000 + 3000 = 6500.
test.each([
  ["repeats a failed sign-in with growing pauses", "broken", undefined, [0, 500, 1500], 1],
  [
    "waits longer between attempts after an update of the app",
    "broken",
    { isAppUpdate: true, maxRetries: 3 },
    [0, 2500, 6500],
    1,
  ],
  ["doesn't wait after a single attempt", "broken", { maxRetries: 1 }, [0], 1],
  ["gives up at once without a network", "network-request-failed", undefined, [0], 0],
  ["reports an error on the last attempt", "too-many-requests", { maxRetries: 1 }, [0], 1],
  ["returns no user without an attempt", "broken", { maxRetries: 0 }, [], 0],
])("%s", async (_, text, options, tried, reports) => {
  signIn.mockImplementation(createFailure(text));
  expect(await runSignIn(options)).toEqual({ user: null, tried, reports });
});

test("treats a sign-in without a response as failed after 15 s", async () => {
  signIn.mockImplementation(() => new Promise(() => undefined));
  // Each attempt takes its full 15,000 ms: 15,000 + 500 = 15,500, then 15,500 + 15,000 + 1000 =
  // 31,500.
  expect((await runSignIn()).tried).toEqual([0, 15_500, 31_500]);
});

test("returns the current user, or null if the user can't be read", async () => {
  device.cloud.getCurrentUser = async () => ({ uid: "u1" });
  expect(await firebaseAuth.getUID()).toEqual({ uid: "u1" });
  device.cloud.getCurrentUser = createFailure("locked");
  expect(await firebaseAuth.getUID()).toBeNull();
});
