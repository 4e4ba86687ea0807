/*
 * Checks the telemetry service through its log file when the cloud is local, and with unreachable
 * servers when it isn't.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await createTestPlatform();
});
afterEach(() => device.end());

test("writes statistics and crash reports to a file of limited size, without secrets, when the cloud is local", async () => {
  const { telemetry, folder } = device;
  const readTelemetryLog = () => readFileSync(join(folder, "host", "telemetry.log"), "utf8");
  keepOutOfLogs("AbCdEfGh12345678");
  await telemetry.logScreenView("profile");
  await telemetry.addCrashLogLine("asked with AbCdEfGh12345678");
  await telemetry.sendCrashReport("boom", "Error: boom\n    at x", "a reason");
  // The stack already contains the error, so this appears once, followed by the reason and the
  // collected log line.
  expect(readTelemetryLog()).toMatch(
    /event screen_view \{"screen_name":"profile"\}\n.+ crash Error: boom\n {4}at x\na reason\nasked/,
  );
  expect(readTelemetryLog()).not.toContain("AbCdEfGh");

  // Each report adds about 100,000 characters. The tenth takes the file over 1,000,000 bytes, so
  // the eleventh moves it away first, and the new file ends with two reports.
  for (let i = 0; i < 12; i++) await telemetry.sendCrashReport("x".repeat(100_000), "");
  expect(readTelemetryLog().length).toBeLessThan(500_000);
});

test("ignores an unreachable cloud project", async () => {
  const cloud = { local: false, analyticsSecret: "s", measurementId: "G-1", region: "", databaseUrl: "", base: "" };
  // Both servers' names lead to a local port, so nothing leaves the computer. The test passes if
  // no call rejects.
  const realCloudHost = await createTestPlatform({
    changeConfig: (config) => ({
      ...config,
      cloud: { ...cloud, projectId: "p", apiKey: "k", appId: "a" },
      addressesByHostName: {
        "www.google-analytics.com": "127.0.0.1:9",
        "clouderrorreporting.googleapis.com": "127.0.0.1:9",
      },
    }),
  });
  await realCloudHost.telemetry.logEvent("x", { a: 1 });
  await realCloudHost.telemetry.sendCrashReport("boom", "stack");
  await realCloudHost.end();
});
