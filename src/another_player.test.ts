/*
 * Signs in one player, fills the app with that player's data, then signs in a second player in the
 * same running app and checks what is left. `findMemoryPaths` searches the created providers and
 * controllers for personal texts, while two snapshots of the stored settings show which keys
 * changed. The data must be in place before the switch, since finding nothing afterwards would
 * otherwise prove nothing.
 */
import { isDeepStrictEqual } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getPrivateFileSecretStore } from "../host/services/secure_store.ts";
import { getCreatedInstances, the } from "./config/registry.ts";
import { ApiCallsV1 } from "./providers/api/api_calls_v1.ts";
import { ApiError } from "./providers/api/api_error.ts";
import { FFScouterComm } from "./providers/ffscouter/ffscouter_comm.ts";
import { fetchFactionMembersNaturalNerve } from "./providers/natural_nerve/natural_nerve.ts";
import "./providers/targets/attacks_provider.ts";
import { drainFcmInbox, messagingBackgroundHandler } from "./services/background_push.ts";
import { getRawAccessors, prefs } from "./services/prefs.ts";
import { defaultAccountSettings, defaultSettings, type SettingKey } from "./services/prefs_table.ts";
import { offerTextsToCopy, textsToCopyStream } from "./services/texts_to_copy.ts";
import { createTestApp, registerMock, type TestApp } from "./testing.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
});
afterEach(() => app.end());

/**
 * Passes the key as `forcedApiKey`, because the `UserController` receives it only in the step
 * after. `setUserDetails` isn't awaited, so work that it starts may still be running when this
 * function returns.
 */
async function signIn(userApiKey: string) {
  const userProfile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (userProfile instanceof ApiError) throw new Error(userProfile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...userProfile, userApiKey, userApiKeyValid: true });
  return userProfile;
}

/** Returns the paths in the app's memory that contain one of these texts. */
function findMemoryPaths(texts: readonly string[]): string[] {
  const foundPaths: string[] = [];
  // Objects may refer to each other in circles, and without this set the recursion wouldn't end.
  // The contents of an object reachable by two paths are reported under the first one only.
  const visitedObjects = new Set<unknown>();
  const searchValue = (value: unknown, path: string) => {
    if (typeof value === "string" && texts.some((text) => value.includes(text))) foundPaths.push(path);
    if (typeof value !== "object" || value === null || visitedObjects.has(value)) return;
    visitedObjects.add(value);
    // `Object.keys` finds no entries in a Map or Set, so they are spread into arrays first. The
    // first entry of a Map then has its key at `.0.0` and its value at `.0.1`.
    const members = value instanceof Map || value instanceof Set ? [...value] : value;
    for (const key of Object.keys(members)) searchValue((members as Record<string, unknown>)[key], `${path}.${key}`);
  };
  for (const [name, one] of getCreatedInstances()) searchValue(one, name);
  return foundPaths;
}

test("clears everything about the previous player after another one signs in, and keeps their lists", async () => {
  const userController = the("UserController");
  const settingsProvider = the("SettingsProvider");
  await Promise.all([settingsProvider.whenLoaded, userController.loadPreferences()]);
  const maraProfile = await signIn(app.game.firstPlayerApiKey);
  const emailAddress = "mara@quill.example";
  const personalTexts = [maraProfile.name!, app.game.firstPlayerApiKey, emailAddress];
  await app.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(userController.basic!);
  await the("GameCalendar").loadThenUpdateOutdatedCalendar();
  await the("OwnStatusController").getOrSetStatus();
  await the("ChainStatusController").getChainStatus();
  await the("AttacksProvider").refreshAttackList();
  await the("RetalsController").updateRetals();
  await the("SpiesController").refreshSpyList();
  await fetchFactionMembersNaturalNerve("ovik");
  await the("NativeAuthProvider").requestZendraFirstStandardLoginAuth(emailAddress, "kuvo");
  settingsProvider.ffScouterEnabledStatus = 1;
  await FFScouterComm.registerKey(userController.apiKey);
  const attackedPlayerId = the("AttacksProvider").latestFightPerOpponent.find(
    ({ targetId }) => targetId !== "",
  )!.targetId;
  void the("ChatReplies").openReply("faction-1", { notificationId: 1, title: maraProfile.name!, body: "" });
  const targets = the("TargetsProvider");
  const addedTarget = await targets.addTarget(await targets.getAttacks(), attackedPlayerId);
  expect(addedTarget).toMatchObject({ success: true });
  await the("FFScouterCacheController").ensureFresh([Number(attackedPlayerId)]);
  // The last check of this test expects -1 again for the same target, so the value has to differ
  // before the switch.
  expect(targets.targets[0]!.respectGain).not.toBe(-1);
  const getLoadedData = () => [
    the("SpiesController").listsBySource.ovik.spies.length > 0,
    the("FFScouterCacheController").hasFresh(Number(attackedPlayerId)),
  ];
  // Shows that the search finds something before its empty result counts: at least ten paths must
  // contain a personal text now.
  expect([getLoadedData(), findMemoryPaths(personalTexts).length > 9]).toEqual([[true, true], true]);

  const secretStore = getPrivateFileSecretStore(app.context);
  expect(await secretStore.get("kuvo_nativePasswordHash")).not.toBeNull();

  // Changes all settings that still have their default, so that the test notices whether they are reset.
  for (const key of Object.keys(defaultSettings) as SettingKey[]) {
    const { read, write } = getRawAccessors(key);
    const defaultValue = defaultSettings[key];
    if (!isDeepStrictEqual(await read(), defaultValue)) continue;
    // The type of the default selects the new value: `false` becomes `true`, and a default of 0
    // becomes 77.
    const otherValues = { boolean: !defaultValue, number: 77, string: "x", object: ["x"] };
    await write(otherValues[typeof defaultValue as keyof typeof otherValues] as never);
  }
  // Simulates an alert that arrived while the app was closed.
  const stockAlert = { title: "Stocks", body: "SOU has reached $20" };
  // Stored before the switch and drained after it, when the stock market data is still expected to
  // be empty.
  await messagingBackgroundHandler({ data: { channelId: "Alerts stocks" }, notification: stockAlert });
  const getStoredSettings = async (): Promise<Record<string, unknown>> =>
    Object.fromEntries(await app.settings.getAll());
  const settingsBefore = await getStoredSettings();
  offerTextsToCopy([{ name: "", text: "a chat reply", reason: "" }]);
  const pietProfile = await signIn("KuvoLocalPlayer4");
  // Checked without polling, so memory must be cleared by the time `signIn` returns. The stored
  // settings may follow later.
  expect([getLoadedData(), findMemoryPaths(personalTexts), textsToCopyStream.value]).toEqual([[false, false], [], []]);
  // The second snapshot is taken as soon as the new player's id is stored, so the settings must be
  // reset by then.
  await vi.waitFor(async () => expect(await prefs.getLastPlayerId()).toBe(pietProfile.playerId));
  const settingsAfter = await getStoredSettings();
  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("");
  expect([
    await app.gameLogin.getStoredLogin(maraProfile.playerId!),
    await secretStore.get("kuvo_nativePasswordHash"),
  ]).toEqual([null, null]);
  // A key deleted by the switch reads as undefined here and counts as changed. A key that first
  // appears afterwards isn't noticed.
  const changedKeys = Object.keys(settingsBefore).filter(
    (key) => !isDeepStrictEqual(settingsBefore[key], settingsAfter[key]),
  );
  const userSpecificKeys = [
    "kuvo_ownDetails",
    "kuvo_alternativeKeysPlayer",
    "pfa_lastKnownFaction",
    "pfa_lastKnownCompany",
  ];
  const fightResultKeys = ["kuvo_targetsList", "kuvo_warFactions"];
  // Fails both ways: if a listed setting kept its value, and if the switch changed one that isn't
  // listed.
  expect(changedKeys.sort()).toEqual(
    [...Object.keys(defaultAccountSettings), ...userSpecificKeys, ...fightResultKeys].sort(),
  );
  expect(targets.targets).toMatchObject([{ playerId: Number(attackedPlayerId), respectGain: -1 }]);
});

test("ends the previous player's series of attacks when another player signs in", async () => {
  await the("UserController").loadPreferences();
  await signIn(app.game.firstPlayerApiKey);
  const cancelChainingBrowser = vi.fn();
  // Registered only after the first sign-in has returned, to observe the second one.
  registerMock("WebViewProvider", { cancelChainingBrowser });
  await signIn("KuvoLocalPlayer4");
  expect(cancelChainingBrowser).toHaveBeenCalled();
});
