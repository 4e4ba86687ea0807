import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { toPlain, writeJson } from "../../utils/exact_json.ts";
import { type AttackAssist, firebaseFunctions } from "./firebase_functions.ts";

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

test("a test alert and a call for help reach the devices that their players' documents name", async () => {
  const help: AttackAssist = {
    attackId: "9",
    attackName: "Bob",
    attackLevel: "5",
    attackLife: "",
    attackAge: "",
    estimatedStats: "",
    xanax: "unk",
    refills: "unk",
    drinks: "unk",
    exactStats: "",
    ffsStats: "",
    fairFight: "",
  };
  const other = await testPlatform({ game: cloud.game });
  const friend = (await other.cloud.signInAnonymously()).uid;
  const wants = { faction: 10, factionAssistMessage: true, token: (await other.push.token())!, vibration: "long" };
  await other.cloud.writeDocument("players", friend, wants, "set");
  const shown: string[] = [];
  other.on("notification.shown", ({ channel, payload }) => shown.push(`${channel.id}: ${payload}`));

  // From here on the app's own code speaks for the first device again.
  const own = await testPlatform({ game: cloud.game, folder: device.folder });
  expect(await firebaseFunctions.sendAlertsTroubleshootingTest()).toBe(false);
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(-2);
  const { uid } = await own.cloud.signInAnonymously();
  const token = (await own.push.token())!;
  await own.cloud.writeDocument("players", uid, { faction: 10, name: "Ann", token }, "set");
  own.on("notification.shown", ({ channel }) => shown.push(channel.id));
  expect(await firebaseFunctions.sendAlertsTroubleshootingTest()).toBe(true);
  expect(await firebaseFunctions.sendAttackAssistMessage(help)).toBe(1);
  await vi.waitFor(() => expect(shown).toHaveLength(2));
  expect(shown[0]).toBe("Alerts test medium");
  expect(shown[1]).toMatch(/^Alerts assists medium s: assistId:9###assistDetails:Ann needs help with Bob \[9\]/);
  await own.end();
  await other.end();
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
