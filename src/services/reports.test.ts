/*
 * Checks what reaches the user, the crash reports and the log when the app reports on itself or a
 * memory measurement fails. Each test gets a new platform and an empty logLines, which a listener
 * fills, so that a test can expect the exact lines. The flags in currentRunInfo belong to the
 * module and outlive a test, so the cleanup has to reset them.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { logErrorToCrashlytics } from "../platform/crash_reports.ts";
import { PlatformError } from "../platform/platform_error.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { keepOutOfLogs, redirectLogTo } from "../utils/log.ts";
import { logToUser } from "../utils/log_to_user.ts";
import { recordToasts } from "../utils/testing.ts";
import { MemoryInfo } from "./memory_info.ts";

let platform: TestPlatform;
let logLines: string[];
let stopListeningToLog: () => void;

beforeEach(async () => {
  platform = await createTestPlatform();
  logLines = [];
  stopListeningToLog = redirectLogTo(({ text }) => logLines.push(text));
});
afterEach(async () => {
  Object.assign(currentRunInfo, { debugMessagesEnabled: false, cloudServicesReady: false });
  await platform.end();
  stopListeningToLog();
});

test("logs debug messages always, and shows them only to users who enabled them", () => {
  const shownToasts = recordToasts((toast) => toast);
  keepOutOfLogs("hidden-key");
  logToUser("First");
  currentRunInfo.debugMessagesEnabled = true;
  // The first message was written before the flag was set, so it is logged but gives no toast. The
  // 6 arrives as the toast's seconds.
  logToUser("Second with hidden-key", undefined, undefined, 6);
  expect(logLines).toEqual(["First", "Second with ***"]);
  expect(shownToasts).toMatchObject([
    { title: "Debug Message\n", text: "Second with ***", color: 0xffe53935, borderColor: 0xffc62828, seconds: 6 },
  ]);
});

test("sends crash reports without secrets once the cloud is ready, and only logs a failure to send", async () => {
  const sentReports: string[][] = [];
  let isAvailable = true;
  const receiveReport = async (...texts: string[]) => {
    if (!isAvailable) throw new Error("no line");
    sentReports.push(texts);
  };
  // Both methods share one receiver, so sentReports also shows the order of the calls. The next
  // test gets another platform, so nothing has to be put back.
  Object.defineProperty(platform, "telemetry", {
    value: { addCrashLogLine: receiveReport, sendCrashReport: receiveReport },
  });
  keepOutOfLogs("hidden-key");
  // cloudServicesReady is still false, so this error must appear neither in sentReports nor in
  // logLines.
  logErrorToCrashlytics("Too early", new Error("x"));
  currentRunInfo.cloudServicesReady = true;
  logErrorToCrashlytics("Reading hidden-key", "broke at hidden-key", "its stack");
  // The reports are sent asynchronously and the call gives nothing to await here, so the result is
  // polled.
  await expect.poll(() => sentReports).toEqual([["Reading ***"], ["broke at ***", "its stack"]]);
  isAvailable = false;
  logErrorToCrashlytics("Later", "x");
  await expect.poll(() => logLines).toEqual(["Failed to log to Crashlytics: no line"]);
});

test("returns null for memory usage that the device can't measure", async () => {
  const failingDevice = {
    getHostProcessMemory: async () => {
      throw new PlatformError("other", "not measured", "E1");
    },
    getHostComputerMemory: async () => ({ totalMem: 8, availMem: 2 }),
  };
  Object.defineProperty(platform, "hostComputer", { value: failingDevice });
  expect(await MemoryInfo.getMemoryInfoDetailed()).toBeNull();
  expect(await MemoryInfo.getDeviceMemoryInfo()).toEqual({ totalMem: 8, availMem: 2 });
  // The error's code is logged before its message.
  expect(logLines).toEqual(["getMemoryInfoDetailed error: E1 not measured"]);
});
