/*
 * Uploads, restores and imports settings in a complete test app with a local game and a test
 * cloud, and checks the player's lists and the toasts afterwards. Each test starts with one
 * userscript that has its own API key, one target and a note on that target. To see what the cloud
 * holds, a test loads it into a new `OnlineBackup`. The last test covers the sharing dialog's
 * choices, which need no cloud.
 */
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { defaultRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { JsonObject, writeJson } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { UserScriptModel } from "../userscripts/user_script_model.ts";
import { BackupSharingChoices, getPasswordProblems } from "./backup_sharing.ts";
import { BackupGroupChoices, OnlineBackup } from "./online_backup.ts";
import { backupGroups, restoreSettings } from "./online_backup_groups.ts";

let app: TestApp;
let toasts: string[] = [];
beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  toasts = recordToasts(({ text }) => text);
  const userApiKey = app.game.firstPlayerApiKey;
  // The profile comes from the local game, so the signed-in player is the owner of the key. A
  // later test breaks this match on purpose.
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
  const scripts = the("UserScriptsProvider");
  // Marks the scripts as readable without loading them. While this flag is false, an upload of
  // userscripts ends with an error toast.
  runInAction(() => {
    scripts.scriptsLoadedCorrectly = true;
  });
  scripts.loadCompleter.resolve();
  scripts.addUserScriptByModel(createScript("Mine", "SecretKey"));
  await the("TargetsProvider").restoreTarget({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Bob" });
  await the("PlayerNotesController").setPlayerNote("7", "Slow", "red");
});
afterEach(() => app.end());

/**
 * The source is empty, so the tests tell scripts apart by name, enabled state and API key.
 */
const createScript = (name: string, customApiKey = "") =>
  UserScriptModel.fromMetaMap({ name, source: "" }, { name, customApiKey });
const getScripts = () =>
  the("UserScriptsProvider").userScriptList.map((one) => [one.name, one.enabled, one.customApiKey]);
const getTargetNote = () => the("PlayerNotesController").getNoteForPlayer("7")?.note;
/**
 * A new instance shares no fields with an earlier one, so its settings show what the cloud
 * returned.
 */
async function createFetchedBackup() {
  const backup = new OnlineBackup();
  await backup.loadOwnBackup();
  return backup;
}

test("uploads the player's lists without API keys, and restores lists that were lost or changed", async () => {
  const backup = await createFetchedBackup();
  await backup.upload(["targets", "userscripts", "shortcuts"]);
  expect(toasts).toEqual(["Your settings were saved"]);
  const { backedUpSettings: copy } = await createFetchedBackup();
  expect(writeJson(copy)).not.toContain("SecretKey");
  expect([...copy.entries.keys()]).toContain("kuvo_shortcutTile");

  // From here on the player's data differs from the backup: one script more, another note and no
  // targets.
  the("UserScriptsProvider").addUserScriptByModel(createScript("Newer"));
  await the("PlayerNotesController").setPlayerNote("7", "Quick by now", "red");
  await the("TargetsProvider").wipeAllTargets();
  await backup.restore(new BackupGroupChoices());
  // The newer script is gone, as the restore replaces the list. The uploaded copy had no API key,
  // so "SecretKey" can only come from the script on the device.
  expect(getScripts()).toEqual([["Mine", true, "SecretKey"]]);
  // The target is back, but the note that the player has changed since the upload wins over the
  // "Slow" of the backup.
  expect([the("TargetsProvider").targets.length, getTargetNote()]).toEqual([1, "Quick by now"]);

  // Only when the player has no note on the target does the backup's note return. It comes with
  // the targets group.
  await the("PlayerNotesController").removePlayerNote("7");
  await backup.restore(new BackupGroupChoices(["targets"]));
  expect(getTargetNote()).toBe("Slow");
});

test("imports another player's userscripts disabled and without API keys, even if they replace the player's own", async () => {
  const backup = await createFetchedBackup();
  const list = writeJson([createScript("Mine", "Theirs"), createScript("Bad", "Theirs")]);
  const copy = new JsonObject([["kuvo_userScriptsList", list]]);
  const chosen = new BackupGroupChoices(["userscripts", "targets"]);
  // First merges the lists: "Bad" is added disabled and without its key, and the player's own
  // "Mine" stays as it was.
  chosen.setGroupOverwrittenOnRestore("userscripts", false);
  await backup.importSharedSettings(copy, chosen);
  expect(getScripts()).toEqual([
    ["Bad", false, ""],
    ["Mine", true, "SecretKey"],
  ]);
  // Now the other player's "Mine" replaces the player's own. It has neither "Theirs" nor
  // "SecretKey" as its key, so a foreign script doesn't inherit the key of its namesake.
  chosen.setGroupOverwrittenOnRestore("userscripts", true);
  await backup.importSharedSettings(copy, chosen);
  expect(getScripts()).toEqual([
    ["Bad", false, ""],
    ["Mine", false, ""],
  ]);
  // The targets group was chosen too, but the copy has no list of targets, so the player's target
  // stays.
  expect(the("TargetsProvider").targets).toHaveLength(1);
  expect(toasts).toEqual(["Settings imported successfully!", "Settings imported successfully!"]);
});

test("imports another player's targets without fight results, but restores the player's own with them", async () => {
  const backup = await createFetchedBackup();
  const fights = { respectGain: 5.5, fairFight: 3, userWonOrDefended: false };
  const target = writeJson(TargetModel.toJson({ ...TargetModel.createEmptyRecord(), playerId: 8, ...fights }));
  // A list of targets is stored as a list of JSON texts, unlike the userscripts above, which are a
  // single text.
  const copy = new JsonObject([["kuvo_targetsList", [target]]]);
  await backup.importSharedSettings(copy, new BackupGroupChoices(["targets"]));
  expect(the("TargetsProvider").targets).toMatchObject([{ playerId: 8, ...defaultRespectAndLatestResult }]);
  // Passes the same copy directly to `restoreSettings` as the player's own backup, and this time
  // the fight results survive.
  await restoreSettings(copy, ["targets"], ["targets"], false);
  expect(the("TargetsProvider").targets).toMatchObject([{ playerId: 8, ...fights }]);
});

test("keeps the player's lists if the backup has none, also with settings of the same group", async () => {
  // Covers a text in place of a list, a null, and a valid setting whose group also contains the
  // null list.
  const copy = new JsonObject([
    ["kuvo_targetsList", "damaged"],
    ["kuvo_activeShortcutsList", null],
    ["kuvo_shortcutTile", "icons"],
  ]);
  const shortcutCount = the("ShortcutsProvider").activeShortcuts.length;
  // Names every group in both arguments, so that even overwriting must not empty a list for which
  // the backup has no usable value.
  await restoreSettings(copy, backupGroups, backupGroups, false);
  expect(the("TargetsProvider").targets).toHaveLength(1);
  expect(the("ShortcutsProvider").activeShortcuts).toHaveLength(shortcutCount);
});

test("never uploads unreadable lists, and reports a failed restore", async () => {
  const backup = await createFetchedBackup();
  // The spy is set after the backup has loaded, as loading also calls the cloud and would break
  // the check for no calls below.
  const cloudCallSpy = vi.spyOn(app.cloud, "callFunction");
  runInAction(() => {
    the("UserScriptsProvider").scriptsLoadedCorrectly = false;
  });
  await backup.upload(["userscripts"]);
  vi.spyOn(app.settings, "getAll").mockRejectedValue(new Error("broken"));
  await backup.upload(["targets"]);
  expect(cloudCallSpy).not.toHaveBeenCalled();
  // The text is valid JSON, but an object instead of a list. The import must show an error toast
  // rather than fail silently.
  await backup.importSharedSettings(new JsonObject([["kuvo_userScriptsList", "{}"]]), new BackupGroupChoices());
  expect(toasts).toEqual([
    "Error: Your user scripts can't be read",
    "Error: broken",
    expect.stringMatching(/^Error: /),
  ]);
  cloudCallSpy.mockRejectedValue(new Error("down"));
  expect((await createFetchedBackup()).loadError).toBe("Could not connect to server");
  // The cloud reports success here, but `prefs` is a list instead of an object. The player sees
  // the same message as without a connection, and the fetch still counts as done.
  cloudCallSpy.mockResolvedValue('{"success":true,"message":"Here it is","prefs":[]}');
  expect(await createFetchedBackup()).toMatchObject({ isFetchDone: true, loadError: "Could not connect to server" });
});

test("reports an API key that belongs to another player", async () => {
  // Fills the cloud first, so that the empty settings expected below can't be explained by a
  // missing backup.
  await (await createFetchedBackup()).upload(["targets"]);
  the("UserController").playerId = 2;
  expect(await createFetchedBackup()).toMatchObject({
    loadError: "Your API key belongs to another player",
    backedUpSettings: new JsonObject(),
  });
});

test("restores nothing if the player closes the dialog while the cloud is slow", async () => {
  const backup = await createFetchedBackup();
  await backup.upload(["targets"]);
  await the("TargetsProvider").wipeAllTargets();
  // Isn't awaited, so the cancellation comes while the restore is still waiting. The targets must
  // stay empty, and the only toast is that of the upload.
  const restoration = backup.restore(new BackupGroupChoices());
  backup.cancelRestore();
  await restoration;
  expect([the("TargetsProvider").targets, toasts]).toEqual([[], ["Your settings were saved"]]);
});

test("shows the new backup in a dialog that is opened during the upload", async () => {
  const backup = await createFetchedBackup();
  // Both start in the same turn, the upload first. The second instance must not end up with the
  // state from before the upload.
  const [, newBackup] = await Promise.all([backup.upload(["targets"]), createFetchedBackup()]);
  expect(newBackup.backedUpSettings.hasValue("kuvo_targetsList")).toBe(true);
});

test("treats sharing choices as saved unless the cloud refuses them, and rejects weak passwords", async () => {
  // "abcde" has only five characters and no special character, uppercase letter or digit. Only the
  // rule for lowercase letters is met, which leaves four problems.
  expect(getPasswordProblems("abcde")).toHaveLength(4);
  expect(getPasswordProblems("Secret.1")).toEqual([]);
  const sharing = new BackupSharingChoices();
  // The unknown group is dropped because the choices are filtered from `backupGroups`. The saved
  // state is taken after that, so dropping it doesn't count as a change.
  sharing.setChoicesFromCloud(new JsonObject([["ownSharePrefs", ["targets", "unknown"]]]));
  expect([sharing.chosenGroups, sharing.areChangesSaved]).toEqual([["targets"], true]);
  sharing.setGroupChosen("shortcuts", true);
  expect(sharing.areChangesSaved).toBe(false);
  // Keeps the request open until the test resolves it, so the state during saving can be checked.
  const cloudResponse = Promise.withResolvers<boolean>();
  const saving = sharing.saveChanges(() => cloudResponse.promise);
  // Expects the choices to count as saved while the request is running, so that closing the dialog causes no warning.
  expect(sharing.areChangesSaved).toBe(true);
  // The state marked as saved contains "targets" and "shortcuts", so removing "shortcuts" is a new
  // change although the request is still running.
  sharing.setGroupChosen("shortcuts", false);
  expect(sharing.areChangesSaved).toBe(false);
  // The refusal brings back the state from before saving, with "targets" alone. That equals the
  // current choice, so nothing is unsaved.
  cloudResponse.resolve(false);
  await saving;
  expect(sharing.areChangesSaved).toBe(true);
  // Choosing "shortcuts" again must count as unsaved, as the cloud never stored it.
  sharing.setGroupChosen("shortcuts", true);
  expect(sharing.areChangesSaved).toBe(false);
});
