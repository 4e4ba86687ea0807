import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { GameDataRequest, recordGameAction } from "../../services/game_actions.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { OwnReminders } from "./own_reminders.ts";
import { ownStatusFeature } from "./register.ts";

const createStatus = (factionId: number) =>
  BarsStatusCooldownsModel.fromJson(
    readJsonObject(`{"cooldowns":{},"faction":{"faction_id":${factionId}},"job":{"company_id":6}}`),
  );

test("notices a new faction and company by one request while the dashboard is covered", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  const user = the("UserController");
  user.apiKey = "key";
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(createStatus(5));
  await the("OwnStatusController").refreshOnceIfStale();
  await the("OwnStatusController").refreshOnceIfStale();
  expect([user.factionId, user.companyId, getStatus.mock.calls.length]).toEqual([5, 6, 1]);
});

test("fetches the status for a reminder when the app is hidden after an action in the game, despite a running request", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  the("UserController").apiKey = "key";
  const responses = [5, 6].map(() => Promise.withResolvers<BarsStatusCooldownsModel>());
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus");
  for (const { promise } of responses) getStatus.mockReturnValueOnce(promise);
  const status = the("OwnStatusController");
  const firstRequest = status.fetchStatus();
  const hasReminder = vi.spyOn(OwnReminders.prototype, "hasReminderDependingOnStatus", "get").mockReturnValue(true);
  ownStatusFeature.onAppPaused();
  recordGameAction();
  hasReminder.mockReturnValue(false);
  ownStatusFeature.onAppPaused();
  expect(getStatus).toHaveBeenCalledTimes(1);
  hasReminder.mockReturnValue(true);
  ownStatusFeature.onAppPaused();
  ownStatusFeature.onAppPaused();
  await vi.waitFor(() => expect(getStatus).toHaveBeenCalledTimes(2));
  responses[1]!.resolve(createStatus(2));
  await vi.waitFor(() => expect(status.statusModel?.faction?.factionId).toBe(2));
  responses[0]!.resolve(createStatus(1));
  await firstRequest;
  expect([status.statusModel?.faction?.factionId, getStatus.mock.calls.length]).toEqual([2, 2]);
});

test("keeps its own newer status when a slow response to the dashboard arrives", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  the("UserController").apiKey = "key";
  const status = the("OwnStatusController");
  const request = new GameDataRequest();
  vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(createStatus(2));
  await status.fetchStatus();
  status.statusSource = "profile";
  await status.getOrSetStatus({ externalStatusModel: createStatus(1), request });
  expect(status.statusModel?.faction?.factionId).toBe(2);
});

test("updates the reminders once after a slow response, not once for each second of waiting", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  the("UserController").apiKey = "key";
  const response = Promise.withResolvers<BarsStatusCooldownsModel>();
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockReturnValue(response.promise);
  const status = the("OwnStatusController");
  const syncReminders = vi.spyOn(status.ownReminders, "syncWithEvents").mockResolvedValue();
  onTestFinished(status.keepStatusUpdated());
  for (let second = 0; second < 60; second++) {
    clock.step(1000);
    taskTicker.runDueTasks();
  }
  response.resolve(createStatus(5));
  await vi.waitFor(() => expect(status.statusModel).not.toBeNull());
  await new Promise(setImmediate);
  expect([getStatus.mock.calls.length, syncReminders.mock.calls.length]).toEqual([1, 1]);
});

test.each([
  ["hospital", "provider", "item.php", 2],
  ["hospital", "profile", "item.php", 2],
  ["hospital", "profile", "messages.php", 1],
  ["ok", "provider", "item.php", 1],
] as const)("fetches the status after an action: '%s', source '%s', %s", async (color, source, path, calls) => {
  const app = await createTestApp();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await app.end();
  });
  the("UserController").apiKey = "key";
  registerMock("WebViewProvider", { isBrowserOnScreen: true, currentTabUrl: () => getGameUrl(path) });
  const statusText = color === "hospital" ? '{"color":"red","state":"Hospital"}' : '{"color":"green"}';
  const model = BarsStatusCooldownsModel.fromJson(readJsonObject(`{"cooldowns":{},"status":${statusText}}`));
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(model);
  const status = the("OwnStatusController");
  await status.fetchStatus();
  status.statusSource = source;
  onTestFinished(status.keepStatusUpdated());
  recordGameAction();
  expect([status.statusColor, getStatus.mock.calls.length]).toEqual([color, calls]);
});
