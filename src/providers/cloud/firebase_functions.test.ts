/*
 * Runs the callable cloud functions, and the profile upload they depend on, against a local cloud
 * that is started anew for each test. Requests go from the app's code through the test platform to
 * that cloud, and the tests check both the replies and the notifications that arrive on other
 * devices. The app's code acts for the device created last, so the order of the sign-ins decides
 * who calls. The last two tests replace single platform calls instead, to get a key deletion or a
 * wrong reply at an exact moment.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { registerMock } from "../../testing.ts";
import { toPlainValue, writeJson } from "../../utils/exact_json.ts";
import { type AttackAssistRequest, firebaseFunctions } from "./firebase_functions.ts";
import { FirestoreHelper } from "./firestore_helper.ts";

let cloud: TestCloud;
let device: TestPlatform;
beforeEach(async () => {
  cloud = await startCloud();
  device = await createTestPlatform({ localGameServer: cloud.portAndKeyForApp });
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});
const apiKey = "KuvoLocalPlayer1";

test("uploads a backup, shares it by password and deletes it", async () => {
  const prefs = { kuvo_shortcutTile: "both", kuvo_targetsList: ["a"], kuvo_userScriptsList: null };
  expect(toPlainValue(await firebaseFunctions.saveUserPrefs(apiKey, prefs, 1))).toMatchObject({ success: true });
  const storedBackup = await firebaseFunctions.getUserPrefs(apiKey, 0);
  // Compares JSON text rather than values, so the null entry and the order of the keys have to
  // survive the round trip too.
  expect(writeJson(storedBackup.get("prefs")!)).toBe(JSON.stringify(prefs));

  await firebaseFunctions.saveOwnBackupShare(apiKey, true, "Secret.1", ["targets"], 1);
  const configuration = { ownShareEnabled: true, ownSharePassword: "Secret.1", ownSharePrefs: ["targets"] };
  expect(toPlainValue(await firebaseFunctions.getUserPrefs(apiKey, 1))).toMatchObject({ configuration });
  expect(toPlainValue(await firebaseFunctions.getImportShare(1, "Secret.1"))).toMatchObject({
    success: true,
    prefs: { kuvo_targetsList: ["a"] },
  });
  expect((await firebaseFunctions.getImportShare(1, "guess")).bool("success")).toBe(false);
  // Expects no access with the id alone: the API key identifies the user.
  expect((await firebaseFunctions.getUserPrefs("stranger", 1)).bool("success")).toBe(false);

  await firebaseFunctions.deleteUserPrefs(apiKey, 1);
  expect(toPlainValue(await firebaseFunctions.getUserPrefs(apiKey, 1))).toMatchObject({ prefs: {} });
});

test("sends a call for help to faction members who want such alerts, whatever faction their documents contain", async () => {
  const notificationTexts: string[] = [];
  /** Signs in player number `n` on a new device. From then on, the app's code runs for that device. */
  async function signInOnNewDevice(n: number, alertFields: CloudFields = {}) {
    const newDevice = await createTestPlatform({
      localGameServer: cloud.portAndKeyForApp,
      ...(n === 1 && { folder: device.folder }),
    });
    newDevice.on("notification.shown", ({ channel, payload }) =>
      notificationTexts.push(`${n} ${channel.id}: ${payload}`),
    );
    const { uid } = await newDevice.cloud.signInAnonymously();
    const userApiKey = `KuvoLocalPlayer${n}`;
    // Replaces the mocks of the previous player, so that the helper below and later calls use this
    // player's key.
    registerMock("UserController", { apiKey: userApiKey });
    registerMock("AuthRecovery", { ensureCloudUserIfReachable: async () => undefined });
    registerMock("ProfileUpload", { isDone: true });
    const helper = new FirestoreHelper();
    await helper.uploadUsersProfileDetail({
      ...OwnProfileBasic.createEmptyRecord(),
      name: `Player${n}`,
      userApiKey,
    });
    await newDevice.cloud.writeDocument("players", uid, alertFields, "merge");
    return newDevice;
  }
  // Player 2 gets two devices. Player 3's document claims faction 10, which must not win that
  // player a call for help.
  const otherDevices = [
    await signInOnNewDevice(2),
    await signInOnNewDevice(3, { faction: 10 }),
    await signInOnNewDevice(2),
  ];
  // Acts for player 2's second device, which signed in last. It turns calls for help off there, so
  // that of player 2's two devices just the first counts in the result of 1 below.
  await new FirestoreHelper().toggleFactionAssistMessage(false);
  expect(await firebaseFunctions.sendAlertsTroubleshootingTest()).toBe(true);
  const callingDevice = await signInOnNewDevice(1);
  const assistRequest = { attackId: "9", attackName: "Bob", attackLevel: "5", xanax: "unk" } as AttackAssistRequest;
  expect(await firebaseFunctions.sendAttackAssistMessage(assistRequest)).toBe(1);
  await vi.waitFor(() => expect(notificationTexts).toHaveLength(2));
  expect(notificationTexts).toEqual([
    "2 Alerts test medium: ",
    "2 Alerts assists medium s: assistId:9###assistDetails:Player1 needs help with Bob, level 5###bulkDetails:",
  ]);

  // Switches player 2 to discreet notifications, which contain no names.
  const [friendDevice] = otherDevices;
  await friendDevice!.cloud.writeDocument(
    "players",
    (await friendDevice!.cloud.getCurrentUser())!.uid,
    { discrete: true },
    "update",
  );
  // The discreet text gives the opponent's level and age in place of names, so this request needs
  // an age.
  expect(await firebaseFunctions.sendAttackAssistMessage({ ...assistRequest, attackAge: "200" })).toBe(1);
  await vi.waitFor(() => expect(notificationTexts[2]).toContain("assistDetails:Level 5 - 200 days old###"));

  // Deletes the caller's document, as player 1 signed in last. After that, the cloud finds no
  // faction for the caller and answers -2.
  await new FirestoreHelper().deleteUserProfile();
  expect(await firebaseFunctions.sendAttackAssistMessage(assistRequest)).toBe(-2);
  for (const one of [callingDevice, ...otherDevices]) await one.end();
});

test("doesn't write the document if the player deletes the API key meanwhile", async () => {
  await device.cloud.signInAnonymously();
  const user = { apiKey };
  registerMock("UserController", user);
  // Clears the key while the upload waits for its read, and reports no document. The upload has to
  // look at the key again after this read, or it would create a document for a player who has just
  // left.
  device.cloud.readDocument = async () => {
    user.apiKey = "";
    return null;
  };
  const writeDocumentSpy = vi.spyOn(device.cloud, "writeDocument");
  await new FirestoreHelper().uploadUsersProfileDetail({ ...OwnProfileBasic.createEmptyRecord(), userApiKey: apiKey });
  expect(writeDocumentSpy).not.toHaveBeenCalled();
});

test("rejects responses of the wrong type, except for the lookup, which returns null", async () => {
  // 1.5 is a number, so it tests the check for whole numbers; "no JSON" is text, so it passes the
  // type check of the backup call and fails in the parser.
  for (const answer of [null, [], {}, 1.5, "no JSON"]) {
    device.cloud.callFunction = async () => answer;
    await expect(firebaseFunctions.getUserPrefs(apiKey, 1)).rejects.toThrow();
    await expect(firebaseFunctions.sendAlertsTroubleshootingTest()).rejects.toThrow();
    await expect(firebaseFunctions.sendAttackAssistMessage({} as AttackAssistRequest)).rejects.toThrow();
  }
  // An array is an object to typeof, yet the lookup accepts only non-array objects and so returns
  // null.
  device.cloud.callFunction = async () => ["uid"];
  expect(await firebaseFunctions.lookupUserByApiKey("k", "u")).toBeNull();
});
