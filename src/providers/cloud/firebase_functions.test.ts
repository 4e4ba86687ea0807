import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { standIn } from "../../testing.ts";
import { toPlain, writeJson } from "../../utils/exact_json.ts";
import { type AttackAssist, firebaseFunctions } from "./firebase_functions.ts";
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

test("a backup goes online, is shared with whoever knows the password, and is deleted", async () => {
  const prefs = { kuvo_shortcutTile: "both", kuvo_targetsList: ["a"], kuvo_userScriptsList: null };
  expect(toPlain(await firebaseFunctions.saveUserPrefs(key, prefs, 1))).toMatchObject({ success: true });
  const mine = await firebaseFunctions.getUserPrefs(key, 0);
  expect(writeJson(mine.get("prefs")!)).toBe(JSON.stringify(prefs));

  await firebaseFunctions.saveOwnBackupShare(key, true, "Secret.1", ["targets"], 1);
  const configuration = { ownShareEnabled: true, ownSharePassword: "Secret.1", ownSharePrefs: ["targets"] };
  expect(toPlain(await firebaseFunctions.getUserPrefs(key, 1))).toMatchObject({ configuration });
  expect(toPlain(await firebaseFunctions.getImportShare(1, "Secret.1"))).toMatchObject({
    success: true,
    prefs: { kuvo_targetsList: ["a"] },
  });
  expect((await firebaseFunctions.getImportShare(1, "guess")).bool("success")).toBe(false);
  // An id alone opens nothing: the key says who asks.
  expect((await firebaseFunctions.getUserPrefs("stranger", 1)).bool("success")).toBe(false);

  await firebaseFunctions.deleteUserPrefs(key, 1);
  expect(toPlain(await firebaseFunctions.getUserPrefs(key, 1))).toMatchObject({ prefs: {} });
});

test("a call for help reaches those of the same faction who want to hear of it, whatever their documents claim", async () => {
  const shown: string[] = [];
  /** Player n on a device of their own. From here on the app's own code speaks for it. */
  async function join(n: number, wants: CloudFields = {}) {
    const own = await testPlatform({ game: cloud.game, ...(n === 1 && { folder: device.folder }) });
    own.on("notification.shown", ({ channel, payload }) => shown.push(`${n} ${channel.id}: ${payload}`));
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
  const others = [await join(2), await join(3, { faction: 10 }), await join(2)];
  await new FirestoreHelper().toggleFactionAssistMessage(false);
  expect(await firebaseFunctions.sendAlertsTroubleshootingTest()).toBe(true);
  const own = await join(1);
  const help = { attackId: "9", attackName: "Bob", attackLevel: "5", xanax: "unk" } as AttackAssist;
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(1);
  await vi.waitFor(() => expect(shown).toHaveLength(2));
  expect(shown).toEqual([
    "2 Alerts test medium: ",
    "2 Alerts assists medium s: assistId:9###assistDetails:Player1 needs help with Bob, level 5###bulkDetails:",
  ]);

  // Whoever likes it discreet reads neither names nor what it is about.
  const [friend] = others;
  await friend!.cloud.writeDocument("players", (await friend!.cloud.currentUser())!.uid, { discrete: true }, "update");
  expect(await firebaseFunctions.sendAttackAssistMessage({ ...help, attackAge: "200" })).toBe(1);
  await vi.waitFor(() => expect(shown[2]).toContain("assistDetails:Level 5 - 200 days old###"));

  await new FirestoreHelper().deleteUserProfile();
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(-2);
  for (const one of [own, ...others]) await one.end();
});

test("a key that is removed while its player's document is being written doesn't come back into the cloud", async () => {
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

test("answers of the wrong kind are failures, except for the lookup, which then found nobody", async () => {
  for (const answer of [null, [], {}, 1.5, "no JSON"]) {
    device.cloud.call = async () => answer;
    await expect(firebaseFunctions.getUserPrefs(key, 1)).rejects.toThrow();
    await expect(firebaseFunctions.sendAlertsTroubleshootingTest()).rejects.toThrow();
    await expect(firebaseFunctions.sendAttackAssistMessage({} as AttackAssist)).rejects.toThrow();
  }
  device.cloud.call = async () => ["uid"];
  expect(await firebaseFunctions.lookupUserByApiKey("k", "u")).toBeNull();
  device.cloud.call = () => Promise.reject(new Error("down"));
  expect(await firebaseFunctions.lookupUserByApiKey("k", "u")).toBeNull();
});
