/*
 * Tests the state objects behind the alerts pages, and the list of NPCs, against a real test cloud
 * and a test app instead of rendered components. Every test starts with a signed-in player whose
 * profile is already uploaded, then replaces single answers of the game's API, the push service or
 * the cloud. Results are read from the state object, from the `FirestoreHelper`, from the stored
 * document and from the recorded toasts. Comparing these shows whether the app's own copy and the
 * server agree.
 */
import type { ServerResponse } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { the } from "../../config/registry.ts";
import { FactionAttacksModel } from "../../models/faction/faction_attacks_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { AlertsSettingsState } from "./alerts_settings_state.ts";
import { AlertsTroubleshootingState } from "./alerts_troubleshooting_state.ts";
import { fetchNpcsSupportedByAlerts } from "./npc_alerts.ts";

let cloud: TestCloud;
let app: TestApp;
let shownToasts: string[];
/**
 * Also the value that the soft reset test expects in the stored document's `apiKey`.
 */
const userApiKey = "KuvoLocalPlayer1";
const profile = {
  ...OwnProfileBasic.createEmptyRecord(),
  playerId: 7,
  name: "Otter",
  userApiKey,
  userApiKeyValid: true,
};

// The order matters. The app needs the port and key of the running cloud, the profile is taken
// over before anything is uploaded, and the upload needs a signed-in user because documents are
// stored under the user's id.
beforeEach(async () => {
  cloud = await startCloud();
  app = await createTestApp({ localGameServer: cloud.portAndKeyForApp });
  shownToasts = recordToasts(({ text }) => text);
  the("UserController").setUserDetails(profile);
  await app.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(profile);
});
// Ends the app before its server closes, so that the app isn't left running against a cloud that
// is gone.
afterEach(async () => {
  vi.restoreAllMocks();
  await app.end();
  await cloud.close();
});
/**
 * Ends the response itself with status 502 and a body that isn't JSON, as a failing proxy would,
 * and returns true to the interceptor's caller.
 */
const respondWithServerError = (_: unknown, response: ServerResponse) => {
  response.writeHead(502).end("<html>");
  return true;
};

// Each row gives the game's answer, the resulting access, and then what the switch call returns,
// whether the alert is on and whether the key serves the faction. Error 7 still turns the alert
// on, but the call returns false and the key isn't used for others. Error 100 leaves everything
// off, because the access is unknown.
test.each([
  ["a key with faction rights", FactionAttacksModel.createEmptyRecord(), "granted", [true, true, true], []],
  ["a key without them", new ApiError({ errorId: 7 }), "denied", [false, true, false], ["You have no faction API"]],
  ["no answer", new ApiError({ errorId: 100 }), "unverifiable", [false, false, false], ["It's not possible"]],
])("switches retaliation alerts for %s", async (_, answer, access, [hasMore, isOn, isHost], toasts) => {
  const getFactionAttacks = vi.spyOn(ApiCallsV1, "getFactionAttacks").mockResolvedValue(answer);
  const state = new AlertsSettingsState();
  await state.onShown();
  expect([state.factionAccess, state.hasPushAddress]).toEqual([access, true]);
  expect(await state.setRetaliationAlertOrShowToast(true)).toBe(hasMore);
  const { user } = the("FirestoreHelper");
  expect(user).toMatchObject({ retalsNotification: isOn, retalsNotificationHost: isHost });
  // Compares a list of matches with a list of `true` of the expected length, which checks the
  // number of toasts along with their beginnings. For the first row both lists must be empty, so
  // any toast fails the test.
  expect(shownToasts.map((text) => toasts.some((start) => text.startsWith(start)))).toEqual(toasts.map(() => true));

  // Checks again after an unclear result, uses the key for the whole faction once it has access, and forgets the result
  // when another player signs in.
  getFactionAttacks.mockResolvedValue(FactionAttacksModel.createEmptyRecord());
  // Only this row still has the alert off, so it needs another switch call. In the "denied" row
  // the alert is already on, and the next `onShown` alone must turn on the use of the key.
  if (access === "unverifiable") expect(await state.setRetaliationAlertOrShowToast(true)).toBe(true);
  await state.onShown();
  expect(the("FirestoreHelper").user).toMatchObject({ retalsNotification: true, retalsNotificationHost: true });
  // Notices at the next visit that the user has left the faction.
  getFactionAttacks.mockResolvedValue(new ApiError({ errorId: 7 }));
  await state.onShown();
  expect([state.factionAccess, the("FirestoreHelper").user?.retalsNotificationHost]).toEqual(["denied", false]);
  // Only the key changes, the player id stays 7, and that is enough to drop the former result.
  // Nothing is awaited before the next line, so the reset has to happen at once.
  the("UserController").setUserDetails({ ...profile, userApiKey: "KuvoLocalPlayer2" });
  expect(state.factionAccess).toBe("checking");
});

test("keeps a newer result when an older access check fails late", async () => {
  // Holds back the answer to the first check, so that the second one can finish before it.
  const delayedResponse = Promise.withResolvers<ApiError>();
  const getFactionAttacks = vi.spyOn(ApiCallsV1, "getFactionAttacks").mockReturnValueOnce(delayedResponse.promise);
  const state = new AlertsSettingsState();
  const firstCheck = state.checkFactionAccess();
  getFactionAttacks.mockResolvedValue(FactionAttacksModel.createEmptyRecord());
  await state.checkFactionAccess();
  // If this late error were accepted, the access would change from "granted" to "unverifiable".
  delayedResponse.resolve(new ApiError({ errorId: 100 }));
  await firstCheck;
  expect(state.factionAccess).toBe("granted");
});

test("reports a missing push address, but not a host that doesn't respond", async () => {
  // A rejected request says nothing about whether an address exists, so `hasPushAddress` stays
  // true. Only the answer null further down counts as a missing address.
  const requestPushToken = vi
    .spyOn(app.push, "getUserPushToken")
    .mockRejectedValueOnce(new PlatformError("timeout", "took too long"));
  const state = new AlertsSettingsState();
  await state.onShown();
  expect(state.hasPushAddress).toBe(true);
  requestPushToken.mockResolvedValue(null);
  await state.onShown();
  expect(state.hasPushAddress).toBe(false);
});

test("sends a new push address to the cloud when the player opens the alerts", async () => {
  const requestPushToken = vi
    .spyOn(app.push, "getUserPushToken")
    .mockRejectedValue(new PlatformError("network", "down"));
  await the("ProfileUpload").runIfDue();
  const readStoredDocument = async () =>
    app.cloud.readDocument("players", await the("FirestoreHelper").getCloudUserIdOrThrow());
  expect(await readStoredDocument()).toMatchObject({ token: "error", active: true });
  // Brings back the real method, so the page now gets a valid address to replace the stored
  // "error".
  requestPushToken.mockRestore();
  await new AlertsSettingsState().onShown();
  // Polls the stored document, so that the test doesn't depend on the upload being finished when
  // `onShown` resolves.
  await vi.waitFor(async () =>
    expect(await readStoredDocument()).toMatchObject({ token: await app.push.getUserPushToken() }),
  );
});

test("restores the alerts of a player whose cloud user was lost", async () => {
  vi.spyOn(ApiCallsV1, "getFactionAttacks").mockResolvedValue(FactionAttacksModel.createEmptyRecord());
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue(profile);
  const alerts = the("FirestoreHelper");
  await alerts.subscribeToEnergyNotification(true);
  // Remembered before signing out, to show below that the alerts were carried over to a new user
  // and not found again under the old one.
  const formerUserId = await alerts.getCloudUserIdOrThrow();
  await app.cloud.signOut();
  await new AlertsSettingsState().onShown();
  const uid = await alerts.getCloudUserIdOrThrow();
  expect([uid === formerUserId, alerts.isCloudUnreachable, alerts.user?.energyNotification]).toEqual([
    false,
    false,
    true,
  ]);
  expect(await app.cloud.readDocument("players", uid)).toMatchObject({ energyNotification: true });
});

test("reports whether a test notification has arrived, or where it failed", async () => {
  const state = new AlertsTroubleshootingState();
  await state.testNotification();
  expect(state).toMatchObject({ isTesting: false, testResultText: "The test notification has arrived." });

  // Fakes just the two functions that the timeout needs and leaves other timers and clocks real.
  // The cloud function then reports success without sending anything, so the state waits in vain.
  // The promise can't be awaited before the clock has moved on by 20,000 ms, the 20 seconds named
  // in the message.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  app.cloud.callFunction = async () => true;
  const lostTestNotification = state.testNotification();
  await vi.advanceTimersByTimeAsync(20_000);
  await lostTestNotification;
  vi.useRealTimers();
  expect(state.testResultText).toBe("The server has sent it, but it hasn't arrived here within 20 seconds.");

  app.cloud.callFunction = async () => false;
  await state.testNotification();
  expect(state.testResultText).toContain("can't reach this device");
  app.cloud.callFunction = () => Promise.reject(new Error("down"));
  await state.testNotification();
  expect(state.testResultText).toContain("no communication with the server");
});

test("updates the player's profile and push address by a soft reset, and keeps the alerts", async () => {
  const alerts = the("FirestoreHelper");
  await alerts.subscribeToEnergyNotification(true);
  const uid = await alerts.getCloudUserIdOrThrow();
  // Spoils both fields first. Otherwise the match below could succeed without the reset having
  // written anything.
  await app.cloud.writeDocument("players", uid, { token: "lost", apiKey: "old" }, "update");
  const getOwnProfile = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue({ ...profile, userApiKey: "" });
  const state = new AlertsTroubleshootingState();
  await state.resendUserData();
  const token = await app.push.getUserPushToken();
  const expectedFields = { token, apiKey: userApiKey, energyNotification: true };
  expect(await app.cloud.readDocument("players", uid)).toMatchObject(expectedFields);

  // Tests two different failures with the same toast: first the game rejects the profile request,
  // then the game answers but the cloud fails. The list of toasts must therefore hold one success
  // and two errors, in this order.
  getOwnProfile.mockResolvedValue(new ApiError({ errorId: 2 }));
  await state.resendUserData();
  getOwnProfile.mockResolvedValue(profile);
  cloud.requestInterceptor = respondWithServerError;
  await state.resendUserData();
  const resetErrorText = "There was an error updating the database, try again later!";
  expect(shownToasts).toEqual(["Reset successful", resetErrorText, resetErrorText]);
  expect(state.isResendingUserData).toBe(false);
});

test("lists the server's NPCs, and fetches unknown names from the game", async () => {
  const getTarget = vi.spyOn(ApiCallsV1, "getTarget");
  getTarget.mockImplementation(async (id) =>
    id === "30" ? ({ name: "Mudlark" } as never) : new ApiError({ errorId: 6 }),
  );
  // The uneven spaces must be trimmed. The names of 15 and 4 need no request, 30 is looked up and
  // becomes "Mudlark", and 31 is dropped because its lookup fails. That makes two calls of
  // `getTarget`.
  await cloud.state.writeEditableFile("realtime", { loot: { npcs: " 15, 30 ,31, 4" } });
  const getNpcIds = async () => (await fetchNpcsSupportedByAlerts()).map(({ id }) => id);
  expect(await fetchNpcsSupportedByAlerts()).toMatchObject([{ id: "15" }, { id: "30", name: "Mudlark" }, { id: "4" }]);
  expect(getTarget).toHaveBeenCalledTimes(2);
  // A number instead of a comma-separated string gives an empty list, and so does the failing
  // server below. Neither may throw.
  await cloud.state.writeEditableFile("realtime", { loot: { npcs: 15 } });
  expect(await getNpcIds()).toEqual([]);
  cloud.requestInterceptor = respondWithServerError;
  expect(await getNpcIds()).toEqual([]);
});
