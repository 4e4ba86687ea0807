import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { standIn } from "../../testing.ts";
import { toPlainValue, writeJson } from "../../utils/exact_json.ts";
import { type AttackAssistRequest, firebaseFunctions } from "./firebase_functions.ts";
import { FirestoreHelper } from "./firestore_helper.ts";

let cloud: TestCloud;
let device: TestPlatform;
beforeEach(async () => {
  cloud = await startCloud();
  device = await testPlatform({ game: cloud.game });
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});
const key = "KuvoLocalPlayer1";

test("uploads a backup, shares it by password and deletes it", async () => {
  const prefs = { kuvo_shortcutTile: "both", kuvo_targetsList: ["a"], kuvo_userScriptsList: null };
  expect(toPlainValue(await firebaseFunctions.saveUserPrefs(key, prefs, 1))).toMatchObject({ success: true });
  const storedBackup = await firebaseFunctions.getUserPrefs(key, 0);
  expect(writeJson(storedBackup.get("prefs")!)).toBe(JSON.stringify(prefs));

  await firebaseFunctions.saveOwnBackupShare(key, true, "Secret.1", ["targets"], 1);
  const configuration = { ownShareEnabled: true, ownSharePassword: "Secret.1", ownSharePrefs: ["targets"] };
  expect(toPlainValue(await firebaseFunctions.getUserPrefs(key, 1))).toMatchObject({ configuration });
  expect(toPlainValue(await firebaseFunctions.getImportShare(1, "Secret.1"))).toMatchObject({
    success: true,
    prefs: { kuvo_targetsList: ["a"] },
  });
  expect((await firebaseFunctions.getImportShare(1, "guess")).bool("success")).toBe(false);
  // The id alone gives no access: the API key identifies the player.
  expect((await firebaseFunctions.getUserPrefs("stranger", 1)).bool("success")).toBe(false);

  await firebaseFunctions.deleteUserPrefs(key, 1);
  expect(toPlainValue(await firebaseFunctions.getUserPrefs(key, 1))).toMatchObject({ prefs: {} });
});

test("sends a call for help to faction members who want such alerts, whatever faction their documents contain", async () => {
  const notificationTexts: string[] = [];
  /** Signs in player number `n` on a new device. From then on, the app's code runs for that device. */
  async function signInOnNewDevice(n: number, wants: CloudFields = {}) {
    const own = await testPlatform({ game: cloud.game, ...(n === 1 && { folder: device.folder }) });
    own.on("notification.shown", ({ channel, payload }) => notificationTexts.push(`${n} ${channel.id}: ${payload}`));
    const { uid } = await own.cloud.signInAnonymously();
    const userApiKey = `KuvoLocalPlayer${n}`;
    standIn("UserController", { apiKey: userApiKey });
    standIn("AuthRecovery", { userReady: async () => undefined });
    standIn("SettingsProvider", { lastAppUse: 1 });
    const helper = new FirestoreHelper();
    await helper.uploadUsersProfileDetail({
      ...OwnProfileBasic.empty(),
      name: `Player${n}`,
      userApiKey,
    });
    await own.cloud.writeDocument("players", uid, wants, "merge");
    return own;
  }
  const otherDevices = [
    await signInOnNewDevice(2),
    await signInOnNewDevice(3, { faction: 10 }),
    await signInOnNewDevice(2),
  ];
  await new FirestoreHelper().toggleFactionAssistMessage(false);
  expect(await firebaseFunctions.sendAlertsTroubleshootingTest()).toBe(true);
  const own = await signInOnNewDevice(1);
  const help = { attackId: "9", attackName: "Bob", attackLevel: "5", xanax: "unk" } as AttackAssistRequest;
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(1);
  await vi.waitFor(() => expect(notificationTexts).toHaveLength(2));
  expect(notificationTexts).toEqual([
    "2 Alerts test medium: ",
    "2 Alerts assists medium s: assistId:9###assistDetails:Player1 needs help with Bob, level 5###bulkDetails:",
  ]);

  // Players with discreet notifications see no names and no details.
  const [friend] = otherDevices;
  await friend!.cloud.writeDocument("players", (await friend!.cloud.currentUser())!.uid, { discrete: true }, "update");
  expect(await firebaseFunctions.sendAttackAssistMessage({ ...help, attackAge: "200" })).toBe(1);
  await vi.waitFor(() => expect(notificationTexts[2]).toContain("assistDetails:Level 5 - 200 days old###"));

  await new FirestoreHelper().deleteUserProfile();
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(-2);
  for (const one of [own, ...otherDevices]) await one.end();
});

test("doesn't write the document if the player deletes the API key meanwhile", async () => {
  await device.cloud.signInAnonymously();
  const user = { apiKey: key };
  standIn("UserController", user);
  device.cloud.readDocument = async () => {
    user.apiKey = "";
    return null;
  };
  const write = vi.spyOn(device.cloud, "writeDocument");
  await new FirestoreHelper().uploadUsersProfileDetail({ ...OwnProfileBasic.empty(), userApiKey: key });
  expect(write).not.toHaveBeenCalled();
});

test("rejects responses of the wrong type, except for the lookup, which returns null", async () => {
  for (const answer of [null, [], {}, 1.5, "no JSON"]) {
    device.cloud.call = async () => answer;
    await expect(firebaseFunctions.getUserPrefs(key, 1)).rejects.toThrow();
    await expect(firebaseFunctions.sendAlertsTroubleshootingTest()).rejects.toThrow();
    await expect(firebaseFunctions.sendAttackAssistMessage({} as AttackAssistRequest)).rejects.toThrow();
  }
  device.cloud.call = async () => ["uid"];
  expect(await firebaseFunctions.lookupUserByApiKey("k", "u")).toBeNull();
  device.cloud.call = () => Promise.reject(new Error("down"));
  expect(await firebaseFunctions.lookupUserByApiKey("k", "u")).toBeNull();
});
