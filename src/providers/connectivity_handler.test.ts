/*
 * Tests the connectivity watcher on a test platform whose reachability check is stubbed. Changes
 * are emitted by hand through the platform's context, and the collected log lines show which of
 * them the watcher acted on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { redirectLogTo } from "../utils/log.ts";
import { ConnectivityHandler } from "./connectivity_handler.ts";

let device: TestPlatform;
let logLines: string[];
let removeLogListener: () => void;

beforeEach(async () => {
  device = await createTestPlatform();
  logLines = [];
  removeLogListener = redirectLogTo(({ text }) => logLines.push(text));
});
afterEach(async () => {
  removeLogListener();
  vi.restoreAllMocks();
  vi.useRealTimers();
  await device.end();
});

test("waits for the internet connection after an offline start, and logs the change once", async () => {
  vi.spyOn(device.gameReachability, "isGameReachable").mockResolvedValue(false);
  const handler = new ConnectivityHandler();
  // Both calls share one run of the monitoring, so the expected log has a single line for the
  // initial status.
  await Promise.all([handler.initialize(), handler.initialize()]);
  await handler.initialized;
  const connectionWait = handler.waitForInternetConnection();
  // Equals the current state, so the listener returns before it logs. Only the `true` after it
  // adds a line.
  device.context.emitToHostAndClient("gameReachability", false);
  device.context.emitToHostAndClient("gameReachability", true);
  await connectionWait;
  await handler.waitForInternetConnection();
  expect(logLines).toEqual([
    "Initial internet status: disconnected",
    "No internet. Waiting for it to be established...",
    "Internet status changed to: true",
    "Internet connection established!",
  ]);
});

test("waits at most ten seconds, and keeps watching after the first check has failed", async () => {
  // Fakes only `setTimeout`, which the wait's time limit uses, so that ten seconds pass at once.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  vi.spyOn(device.gameReachability, "isGameReachable").mockRejectedValue(new Error("no answer"));
  const handler = new ConnectivityHandler();
  await handler.initialize();
  const connectionWait = handler.waitForInternetConnection();
  vi.advanceTimersByTime(10_000);
  await connectionWait;
  expect(logLines.at(-1)).toBe("Timeout waiting for internet after 10 seconds.");
  // Still reaches the watcher, because it subscribed before the check that failed.
  device.context.emitToHostAndClient("gameReachability", true);
  expect(handler.hasInternet).toBe(true);
});
