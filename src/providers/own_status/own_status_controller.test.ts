import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { createTestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";

test("notices a new faction and company by one request while the dashboard is covered", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  const user = the("UserController");
  user.apiKey = "key";
  const status = BarsStatusCooldownsModel.fromJson(
    readJsonObject('{"cooldowns":{},"faction":{"faction_id":5},"job":{"company_id":6}}'),
  );
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(status);
  await the("OwnStatusController").refreshOnceIfStale();
  await the("OwnStatusController").refreshOnceIfStale();
  expect([user.factionId, user.companyId, getStatus.mock.calls.length]).toEqual([5, 6, 1]);
});
