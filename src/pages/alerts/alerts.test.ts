import type { ServerResponse } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { the } from "../../config/registry.ts";
import { FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { hearToasts } from "../../utils/testing.ts";
import { AlertsSettingsState } from "./alerts_settings_state.ts";
import { AlertsTroubleshootingState } from "./alerts_troubleshooting_state.ts";
import { getNpcAlerts } from "./npc_alerts.ts";

let cloud: TestCloud;
let device: TestApp;
let said: string[];
const userApiKey = "KuvoLocalPlayer1";
const profile = { ...OwnProfileBasic.empty(), playerId: 7, name: "Otter", userApiKey, userApiKeyValid: true };

beforeEach(async () => {
  cloud = await startCloud();
  device = await testApp({ game: cloud.game });
  said = hearToasts(({ text }) => text);
  the("UserController").setUserDetails(profile);
  await device.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(profile);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await device.end();
  await cloud.close();
});
const refuse = (_: unknown, response: ServerResponse) => {
  response.writeHead(502).end("<html>");
  return true;
};

test.each([
  ["a key with faction rights", FactionAttacksModel.empty(), "granted", [true, true, true], []],
  ["a key without them", new ApiError({ errorId: 7 }), "denied", [false, true, false], ["You have no faction API"]],
  ["no answer", new ApiError({ errorId: 100 }), "unverifiable", [false, false, false], ["It's not possible"]],
])("retaliation alerts with %s", async (_, answer, access, [hasMore, isOn, isHost], toasts) => {
  const ask = vi.spyOn(ApiCallsV1, "getFactionAttacks").mockResolvedValue(answer);
  const state = new AlertsSettingsState();
  await state.open();
  expect([state.access, state.canArrive]).toEqual([access, true]);
  expect(await state.turnRetaliation(true)).toBe(hasMore);
  const { user } = the("FirestoreHelper");
  expect(user).toMatchObject({ retalsNotification: isOn, retalsNotificationHost: isHost });
  expect(said.map((text) => toasts.some((start) => text.startsWith(start)))).toEqual(toasts.map(() => true));

  // Whoever couldn't be told tries again, who gets the rights later shares them, and another player's key may have others.
  ask.mockResolvedValue(FactionAttacksModel.empty());
  if (access === "unverifiable") expect(await state.turnRetaliation(true)).toBe(true);
  await state.open();
  expect(the("FirestoreHelper").user).toMatchObject({ retalsNotification: true, retalsNotificationHost: true });
  the("UserController").setUserDetails({ ...profile, userApiKey: "KuvoLocalPlayer2" });
  expect(state.access).toBe("checking");
});

test("a question that ends late without an answer doesn't take back what the game has told since", async () => {
  const late = Promise.withResolvers<ApiError>();
  const ask = vi.spyOn(ApiCallsV1, "getFactionAttacks").mockReturnValueOnce(late.promise);
  const state = new AlertsSettingsState();
  const first = state.checkAccess();
  ask.mockResolvedValue(FactionAttacksModel.empty());
  await state.checkAccess();
  late.resolve(new ApiError({ errorId: 100 }));
  await first;
  expect(state.access).toBe("granted");
});

test("that alerts can't arrive is said when there is no address for them, not while the computer is away", async () => {
  const token = vi.spyOn(device.push, "token").mockRejectedValueOnce(new PlatformError("timeout", "took too long"));
  const state = new AlertsSettingsState();
  await state.open();
  expect(state.canArrive).toBe(true);
  token.mockResolvedValue(null);
  await state.open();
  expect(state.canArrive).toBe(false);
});

test("an address for pushes that wasn't there when the cloud heard of the player follows with a look at the alerts", async () => {
  const token = vi.spyOn(device.push, "token").mockRejectedValue(new PlatformError("network", "down"));
  await the("DrawerPageState").tellCloud();
  const stored = async () => device.cloud.readDocument("players", await the("FirestoreHelper").ownId());
  expect(await stored()).toMatchObject({ token: "error", active: true });
  token.mockRestore();
  await new AlertsSettingsState().open();
  await vi.waitFor(async () => expect(await stored()).toMatchObject({ token: await device.push.token() }));
});

test("whoever has lost their cloud user has their alerts back when they look at them", async () => {
  vi.spyOn(ApiCallsV1, "getFactionAttacks").mockResolvedValue(FactionAttacksModel.empty());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue(profile);
  const alerts = the("FirestoreHelper");
  await alerts.subscribeToEnergyNotification(true);
  const former = await alerts.ownId();
  await device.cloud.signOut();
  await new AlertsSettingsState().open();
  const uid = await alerts.ownId();
  expect([uid === former, alerts.fault, alerts.user?.energyNotification]).toEqual([false, null, true]);
  expect(await device.cloud.readDocument("players", uid)).toMatchObject({ energyNotification: true });
});

test("a test notification goes the whole way, or it is said where it ended", async () => {
  const state = new AlertsTroubleshootingState();
  await state.testNotification();
  expect(state).toMatchObject({ isTesting: false, outcome: "The test notification has arrived." });

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  device.cloud.call = async () => true;
  const lost = state.testNotification();
  await vi.advanceTimersByTimeAsync(20_000);
  await lost;
  vi.useRealTimers();
  expect(state.outcome).toBe("The server has sent it, but it hasn't arrived here within 20 seconds.");

  device.cloud.call = async () => false;
  await state.testNotification();
  expect(state.outcome).toContain("no way to this device");
  device.cloud.call = () => Promise.reject(new Error("down"));
  await state.testNotification();
  expect(state.outcome).toContain("no communication with the server");
});

test("a soft reset tells the server anew who the player is and how to reach them, and keeps their alerts", async () => {
  const alerts = the("FirestoreHelper");
  await alerts.subscribeToEnergyNotification(true);
  const uid = await alerts.ownId();
  await device.cloud.writeDocument("players", uid, { token: "lost", apiKey: "old" }, "update");
  const ask = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ ...profile, userApiKey: "" });
  const state = new AlertsTroubleshootingState();
  await state.softReset();
  const token = await device.push.token();
  const now = { token, apiKey: userApiKey, energyNotification: true };
  expect(await device.cloud.readDocument("players", uid)).toMatchObject(now);

  ask.mockResolvedValue(new ApiError({ errorId: 2 }));
  await state.softReset();
  ask.mockResolvedValue(profile);
  cloud.before = refuse;
  await state.softReset();
  const failed = "There was an error updating the database, try again later!";
  expect(said).toEqual(["Reset successful", failed, failed]);
  expect(state.isResetting).toBe(false);
});

test("the server says which NPCs there are; the game names those that the app doesn't know", async () => {
  const ask = vi.spyOn(ApiCallsV1, "getTarget");
  ask.mockImplementation(async (id) => (id === "30" ? ({ name: "Mudlark" } as never) : new ApiError({ errorId: 6 })));
  await cloud.state.writeFile("realtime", { loot: { npcs: " 15, 30 ,31, 4" } });
  const ids = async () => (await getNpcAlerts()).map(({ id }) => id);
  expect(await getNpcAlerts()).toMatchObject([{ id: "15" }, { id: "30", name: "Mudlark" }, { id: "4" }]);
  expect(ask).toHaveBeenCalledTimes(2);
  await cloud.state.writeFile("realtime", { loot: { npcs: 15 } });
  expect(await ids()).toEqual([]);
  cloud.before = refuse;
  expect(await ids()).toEqual([]);
});
