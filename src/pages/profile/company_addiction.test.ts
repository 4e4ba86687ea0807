/*
 * Checks how often the game is asked for the addiction penalty when the answer is of no use, and
 * that the saved value is returned meanwhile. Each case runs on a fresh test platform with a
 * stopped clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { fetchAddictionPenalty } from "./company_addiction.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(Date.UTC(2026, 4, 1, 12));
});
afterEach(async () => {
  vi.restoreAllMocks();
  clock.reset();
  await platform.end();
});

test.each([
  ["retries after a temporary error", new ApiError({ errorId: 9 }), 3],
  ["doesn't retry immediately when the key lacks the permission", new ApiError({ errorId: 16 }), 1],
  ["keeps the saved value when the response lacks the player", { companyEmployees: new Map() }, 1],
])("%s", async (_, employeesResponse, expectedRequests) => {
  // The saved value differs from the fallback 0, so a result of -4 can only come from the
  // preferences.
  await prefs.setJobAdditionValue(-4);
  const getEmployees = vi.spyOn(ApiCallsV1, "getCompanyEmployees").mockResolvedValue(employeesResponse);
  const page = { profile: { playerId: 7, job: { companyId: 3 } } } as never;
  // Asks at 0, 1 and 2 minutes. A delay of one hour lets only the first request through; without a
  // delay there are three.
  for (let minute = 0; minute < 3; minute++) {
    expect(await fetchAddictionPenalty(page, null)).toBe(-4);
    clock.step(60_000);
  }
  expect(getEmployees).toHaveBeenCalledTimes(expectedRequests);
});
