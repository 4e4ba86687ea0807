/*
 * Checks `loadStatsHistory` against a test platform whose HTTP client is a stub, covering the
 * saved history, the retry delays and the error texts. The stub records each URL, then answers
 * with whatever `createResponse` returns or throws, so a test sets that function before it loads.
 * Tests move time with `clock.step` and pass an earlier result back in, because the retry delay is
 * kept in that result and not in the module.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { clock } from "../../utils/clock.ts";
import { loadStatsHistory } from "./stats_chart_download.ts";

let platform: TestPlatform;
let requestedUrls: string[];
let createResponse: () => { status: number; text: string };

/**
 * Has a true `status` and one entry in `data`, because the loader treats a false status or an
 * empty list as an error.
 */
const validHistory = JSON.stringify({ status: true, message: "", data: [{ strength: 5, timestamp: 1 }] });

beforeEach(async () => {
  platform = await createTestPlatform();
  requestedUrls = [];
  const mockRequest = async ({ url }: { url: string }) => {
    // Recorded before `createResponse` runs, so that requests that throw are counted too.
    requestedUrls.push(url);
    const { status, text } = createResponse();
    return { status, reason: "", headers: {}, setCookieHeaders: [], body: new TextEncoder().encode(text) };
  };
  Object.defineProperty(platform, "http", { value: { request: mockRequest } });
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", { alternativeZendraStatsKey: "a/../key" } as never);
});
afterEach(() => platform.end());

test("caches the stats history for 26 hours, and longer while Zendra Stats fails", async () => {
  createResponse = () => ({ status: 200, text: validHistory });
  // The steps add up to ages of 0, 25 and 26 hours. The first load sends a request, the second
  // uses the saved history, and the third sends a request again because 26 hours is no longer
  // below the limit.
  for (const hours of [0, 25, 1]) {
    clock.step(hours * 3_600_000);
    expect((await loadStatsHistory())?.chart?.data).toHaveLength(1);
  }
  // Slashes in the API key are encoded, so the key can't change the URL's path.
  expect(requestedUrls).toEqual(Array(2).fill(expect.stringMatching(/\/api\/v1\/a%2F\.\.%2Fkey\/battlestats\/graph$/)));
  clock.step(48 * 3_600_000);
  createResponse = () => ({ status: 500, text: "" });
  expect(await loadStatsHistory()).toMatchObject({ chart: { status: true }, errorMessage: null });
});

test("retries after an hour for a rejected key, after minutes for a server error, and immediately for a network error", async () => {
  createResponse = () => ({ status: 401, text: "" });
  const keyErrorResult = await loadStatsHistory();
  clock.step(59 * 60_000);
  expect(await loadStatsHistory(keyErrorResult)).toBe(keyErrorResult);
  expect(requestedUrls).toHaveLength(1);
  registerAndInitInstance("UserController", { alternativeZendraStatsKey: "another" } as never);
  createResponse = () => {
    throw new PlatformError("network", "");
  };
  // The 401 still has a minute to run, but it was stored with the old key, so the new key is tried
  // at once.
  const networkErrorResult = await loadStatsHistory(keyErrorResult);
  await loadStatsHistory(networkErrorResult);
  // One request for the 401 and two for the network errors, which leave no `failedRequest` to wait
  // for.
  expect(requestedUrls).toHaveLength(3);

  createResponse = () => ({ status: 502, text: "" });
  const serverErrorResult = await loadStatsHistory(networkErrorResult);
  clock.step(240_000);
  expect(await loadStatsHistory(serverErrorResult)).toBe(serverErrorResult);
  // Completes the 300,000 ms delay after a server error. The delay holds only while less time than
  // that has passed, so this load sends a request.
  clock.step(60_000);
  createResponse = () => ({ status: 200, text: validHistory });
  expect((await loadStatsHistory(serverErrorResult))?.errorMessage).toBeNull();
});

test("sends no request and shows no error if Zendra Stats isn't configured", async () => {
  const { zendrastats: _, ...serviceUrls } = platform.config.serviceUrls;
  Object.assign(platform, { config: { ...platform.config, serviceUrls } });
  expect([await loadStatsHistory(), requestedUrls]).toEqual([null, []]);
});

test.each([
  ["Zendra Stats had a server problem.", () => ({ status: 502, text: "" })],
  [
    "User not found. Please make sure",
    () => ({ status: 200, text: '{"status":false,"message":"ERROR: User not found."}' }),
  ],
  [
    "User not found. Please make sure",
    () => ({ status: 404, text: '{"status":false,"message":"ERROR: User not found."}' }),
  ],
  [
    "connection timed out",
    () => {
      // The message contains the key, and the expected text shows that a fixed wording replaces
      // it.
      throw new PlatformError("timeout", "https://stats/a/../key");
    },
  ],
])("explains why the chart is missing: %s", async (expectedReason, failRequest) => {
  createResponse = failRequest;
  const chartResult = await loadStatsHistory();
  expect(chartResult?.errorMessage).toContain(`Zendra Stats chart error: ${expectedReason}`);
});
