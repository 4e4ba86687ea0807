import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { noFights } from "../../models/chaining/fights.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { JsonObject, writeJson } from "../../utils/exact_json.ts";
import { hearToasts } from "../../utils/testing.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { UserScriptModel } from "../userscripts/user_script_model.ts";
import { ChosenGroups, OnlineBackup } from "./online_backup.ts";
import { restoreGroups } from "./online_groups.ts";
import { OwnShare, problemsOf } from "./own_share.ts";

let app: TestApp;
let told: string[] = [];
beforeEach(async () => {
  app = await testApp({ plays: true });
  told = hearToasts(({ text }) => text);
  const userApiKey = app.game.key;
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
  const scripts = the("UserScriptsProvider");
  runInAction(() => {
    scripts.scriptsLoadedCorrectly = true;
  });
  scripts.loadCompleter.resolve();
  scripts.addUserScriptByModel(script("Mine", "SecretKey"));
  await the("TargetsProvider").putBack({ ...TargetModel.empty(), playerId: 7, name: "Bob" });
  await the("PlayerNotesController").setPlayerNote("7", "Slow", "red");
});
afterEach(() => app.end());

const script = (name: string, customApiKey = "") =>
  UserScriptModel.fromMetaMap({ name, source: "" }, { name, customApiKey });
const scripts = () => the("UserScriptsProvider").userScriptList.map((one) => [one.name, one.enabled, one.customApiKey]);
const note = () => the("PlayerNotesController").getNoteForPlayer("7")?.note;
async function fetched() {
  const backup = new OnlineBackup();
  await backup.fetch();
  return backup;
}

test("the player's lists go online without keys, and come back to a device that has lost or changed them", async () => {
  const backup = await fetched();
  await backup.upload(["targets", "userscripts", "shortcuts"]);
  expect(told).toEqual(["Your settings were saved"]);
  const { copy } = await fetched();
  expect(writeJson(copy)).not.toContain("SecretKey");
  expect([...copy.entries.keys()]).toContain("kuvo_shortcutTile");

  the("UserScriptsProvider").addUserScriptByModel(script("Newer"));
  await the("PlayerNotesController").setPlayerNote("7", "Quick by now", "red");
  await the("TargetsProvider").wipeAllTargets();
  await backup.restore(new ChosenGroups());
  expect(scripts()).toEqual([["Mine", true, "SecretKey"]]);
  expect([the("TargetsProvider").targets.length, note()]).toEqual([1, "Quick by now"]);

  await the("PlayerNotesController").removePlayerNote("7");
  await backup.restore(new ChosenGroups(["targets"]));
  expect(note()).toBe("Slow");
});

test("another player's scripts come in switched off and without keys, also in the place of one's own", async () => {
  const backup = await fetched();
  const list = writeJson([script("Mine", "Theirs"), script("Bad", "Theirs")]);
  const copy = new JsonObject([["kuvo_userScriptsList", list]]);
  const chosen = new ChosenGroups(["userscripts", "targets"]);
  chosen.overwrite("userscripts", false);
  await backup.importShared(copy, chosen);
  expect(scripts()).toEqual([
    ["Bad", false, ""],
    ["Mine", true, "SecretKey"],
  ]);
  chosen.overwrite("userscripts", true);
  await backup.importShared(copy, chosen);
  expect(scripts()).toEqual([
    ["Bad", false, ""],
    ["Mine", false, ""],
  ]);
  expect(the("TargetsProvider").targets).toHaveLength(1);
  expect(told).toEqual(["Settings imported successfully!", "Settings imported successfully!"]);
});

test("another player's targets don't come with how that player's fights went, one's own do", async () => {
  const backup = await fetched();
  const fights = { respectGain: 5.5, fairFight: 3, userWonOrDefended: false };
  const target = writeJson(TargetModel.toJson({ ...TargetModel.empty(), playerId: 8, ...fights }));
  const copy = new JsonObject([["kuvo_targetsList", [target]]]);
  await backup.importShared(copy, new ChosenGroups(["targets"]));
  expect(the("TargetsProvider").targets).toMatchObject([{ playerId: 8, ...noFights }]);
  await restoreGroups(copy, ["targets"], ["targets"], false);
  expect(the("TargetsProvider").targets).toMatchObject([{ playerId: 8, ...fights }]);
});

test("what can't be read doesn't take the good copy's place, and a failed restore is no success", async () => {
  const backup = await fetched();
  const call = vi.spyOn(app.cloud, "call");
  runInAction(() => {
    the("UserScriptsProvider").scriptsLoadedCorrectly = false;
  });
  await backup.upload(["userscripts"]);
  vi.spyOn(app.settings, "all").mockRejectedValue(new Error("broken"));
  await backup.upload(["targets"]);
  expect(call).not.toHaveBeenCalled();
  await backup.importShared(new JsonObject([["kuvo_userScriptsList", "{}"]]), new ChosenGroups());
  expect(told).toEqual(["Error: Your user scripts can't be read", "Error: broken", expect.stringMatching(/^Error: /)]);
  call.mockRejectedValue(new Error("down"));
  expect((await fetched()).problem).toBe("Could not connect to server");
  call.mockResolvedValue('{"success":true,"message":"Here it is","prefs":[]}');
  expect(await fetched()).toMatchObject({ isFetched: true, problem: "Could not connect to server" });
});

test("the cloud gives nobody what is stored under another one's id", async () => {
  await (await fetched()).upload(["targets"]);
  the("UserController").playerId = 2;
  expect(await fetched()).toMatchObject({ problem: "Your API key belongs to another player", copy: new JsonObject() });
});

test("whoever closes the dialog while the cloud is slow gets nothing restored", async () => {
  const backup = await fetched();
  const end = backup.open();
  await backup.upload(["targets"]);
  await the("TargetsProvider").wipeAllTargets();
  const run = backup.restore(new ChosenGroups());
  end();
  await run;
  expect([the("TargetsProvider").targets, told]).toEqual([[], ["Your settings were saved"]]);
});

test("a dialog that is opened while the last one still saves shows what was saved", async () => {
  const backup = await fetched();
  const [, next] = await Promise.all([backup.upload(["targets"]), fetched()]);
  expect(next.copy.has("kuvo_targetsList")).toBe(true);
});

test("a share counts as saved from the tap on, unless the cloud says no; its password must be hard to guess", async () => {
  expect(problemsOf("abcde")).toHaveLength(4);
  expect(problemsOf("Secret.1")).toEqual([]);
  const share = new OwnShare();
  share.take(new JsonObject([["ownSharePrefs", ["targets", "unknown"]]]));
  expect([share.groups, share.isSaved]).toEqual([["targets"], true]);
  share.choose("shortcuts", true);
  expect(share.isSaved).toBe(false);
  const answer = Promise.withResolvers<boolean>();
  const saving = share.save(() => answer.promise);
  // Whoever leaves now needn't hear that they didn't save.
  expect(share.isSaved).toBe(true);
  share.choose("shortcuts", false);
  expect(share.isSaved).toBe(false);
  answer.resolve(false);
  await saving;
  expect(share.isSaved).toBe(true);
  share.choose("shortcuts", true);
  expect(share.isSaved).toBe(false);
});
