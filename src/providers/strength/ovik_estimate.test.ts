import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { UserController } from "../user_controller.ts";
import { fetchOvikEstimate } from "./ovik_estimate.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  const userApiKey = "SecretKey1234567";
  registerAndInitInstance("UserController", new UserController()).setUserDetails({
    ...OwnProfileBasic.createEmptyRecord(),
    userApiKey,
  });
});
afterEach(() => platform.end());

test.each([
  [200, { 7: { total: 5 } }, { total: 5, score: null }],
  [200, { 8: { total: 5 } }, { error: "Error: missing data!" }],
  [200, { error: "Nobody has this id" }, { error: "Nobody has this id" }],
  [400, { error: { error: "SecretKey1234567 is unknown" } }, { error: "*** is unknown" }],
  [400, "nonsense", { error: "Error: status code 400" }],
  [500, {}, { error: "Error: status code 500" }],
  [200, { 7: { total: "much" } }, { error: "Error decoding OVIK Stats response" }],
])("converts a response with status %i: %j", async (status, body, expected) => {
  const bytes = new TextEncoder().encode(JSON.stringify(body));
  vi.spyOn(platform.http, "request").mockResolvedValue({
    status,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: bytes,
  });
  expect(await fetchOvikEstimate(7)).toMatchObject(expected);
});

test.each([
  ["timeout", "Error: connection timed out (OVIK is not responding on time)"],
  ["network", "Network Error"],
] as const)("explains a failed request: %s", async (kind, error) => {
  vi.spyOn(platform.http, "request").mockRejectedValue(new PlatformError(kind, "x"));
  expect(await fetchOvikEstimate(7)).toEqual({ error });
});
