import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { firebaseAuth } from "./auth_service.ts";

let device: TestPlatform;
const signIn = vi.fn<() => Promise<{ uid: string }>>();
const crashReport = vi.fn(async () => undefined);
beforeEach(async () => {
  device = await testPlatform();
  device.cloud.signInAnonymously = signIn;
  device.telemetry.crashReport = crashReport;
  signIn.mockReset();
  crashReport.mockClear();
  vi.useFakeTimers();
});
afterEach(async () => {
  vi.useRealTimers();
  await device.end();
});

/** The result, with the moments in ms at which sign-ins were tried. */
async function run(options?: { isAppUpdate?: boolean; maxRetries?: number }) {
  const began = Date.now();
  const tried: number[] = [];
  const answer = signIn.getMockImplementation()!;
  signIn.mockImplementation(() => {
    tried.push(Date.now() - began);
    return answer();
  });
  const result = firebaseAuth.signInAnon(options);
  await vi.runAllTimersAsync();
  return { user: await result, tried, reports: crashReport.mock.calls.length };
}
const failing = (text: string) => () => Promise.reject(new Error(text));

test.each([
  ["a plain failure is tried again with growing waits", "broken", undefined, [0, 500, 1500], 1],
  ["after an update each attempt waits longer", "broken", { isAppUpdate: true, maxRetries: 3 }, [0, 2500, 6500], 1],
  ["a single attempt ends without a wait", "broken", { maxRetries: 1 }, [0], 1],
  ["no network ends it at once", "network-request-failed", undefined, [0], 0],
  ["a limit on the last attempt is reported", "too-many-requests", { maxRetries: 1 }, [0], 1],
  ["no attempts, no user", "broken", { maxRetries: 0 }, [], 0],
])("%s", async (_, text, options, tried, reports) => {
  signIn.mockImplementation(failing(text));
  expect(await run(options)).toEqual({ user: null, tried, reports });
});

test("a sign-in that hangs counts as failed after 15 s", async () => {
  signIn.mockImplementation(() => new Promise(() => undefined));
  expect((await run()).tried).toEqual([0, 15_500, 31_500]);
});

test("a cloud that is off is asked once", async () => {
  signIn.mockImplementation(() => Promise.reject(new PlatformError("notConfigured", "off")));
  expect((await run()).tried).toEqual([0]);
});

test("the current user, or null also when it can't be read", async () => {
  device.cloud.currentUser = async () => ({ uid: "u1" });
  expect(await firebaseAuth.getUID()).toEqual({ uid: "u1" });
  device.cloud.currentUser = failing("locked");
  expect(await firebaseAuth.getUID()).toBeNull();
});
