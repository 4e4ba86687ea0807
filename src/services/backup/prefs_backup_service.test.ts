/*
 * Runs backup imports and exports against a simulated host and compares the stored settings before
 * and after. An import has two steps: `scheduleImport` leaves the file and its key with the host,
 * and `importIfScheduled` later applies them and stores an outcome, which
 * `showStoredOutcomeAndGetSuccess` turns into a toast. The tests share `testDevice`, so a test has
 * to create it before it uses `getSettings` or `restoreTwice`. Several tests restore the same
 * backup twice, to show that the second run neither changes the result nor signs the user out
 * again.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { prefs } from "../prefs.ts";
import { defaultSettings } from "../prefs_table.ts";
import { importOutcomeKey, showStoredOutcomeAndGetSuccess } from "./import_outcome.ts";
import { PrefsBackupService } from "./prefs_backup_service.ts";

let testDevice: TestPlatform;
afterEach(() => testDevice.end());

const settingsBefore = {
  kuvo_theme: "light",
  kuvo_appVersion: "5",
  kuvo_defaultTimeZone: "local",
  kuvo_showWikiInDrawer: false,
};
/**
 * Creates the device with `settingsBefore` and schedules an import without running it. Tests that
 * only need a prepared device pass an empty text and replace the scheduled import by their own
 * later.
 */
async function scheduleTestImport(text: string, key = "") {
  testDevice = await createTestPlatform();
  await testDevice.settings.putAll(Object.entries(settingsBefore));
  await prefs.syncBackgroundPrefs();
  await PrefsBackupService.scheduleImport(text, key);
}
const getSettings = async () => Object.fromEntries(await testDevice.settings.getAll());
/**
 * The exact settings after `backupText` is restored. `kuvo_appVersion` stays "5", although the
 * file says "4", because a restore skips it. `kuvo_showWikiInDrawer` isn't in the file and keeps
 * its value, and the import adds `kuvo_userScriptsGlobalDisableState` itself.
 */
const settingsAfter = {
  ...settingsBefore,
  kuvo_theme: "dark",
  kuvo_defaultTimeZone: "zendra",
  kuvo_userScriptsList: "[]",
  kuvo_userScriptsGlobalDisableState: "",
};
/**
 * Plain JSON without metadata counts as an unencrypted private backup, so it needs no key. Because
 * it contains a list of userscripts, its import ends with the toast about other people's scripts.
 */
const backupText = JSON.stringify({
  kuvo_theme: "dark",
  kuvo_defaultTimeZone: "zendra",
  kuvo_appVersion: "4",
  kuvo_userScriptsList: "[]",
});

test("restores a scheduled backup once, and updates the copies for background work", async () => {
  await scheduleTestImport(backupText);
  expect(await getSettings()).toEqual(settingsBefore);
  expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(true);
  expect(await getSettings()).toEqual(settingsAfter);
  await prefs.syncBackgroundPrefs();
  expect(await testDevice.keyValue.get("kuvo_defaultTimeZone")).toBe("zendra");
  expect(await testDevice.keyValue.get("kuvo_pendingBackupData")).toBeUndefined();
  expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(false);
  const toastTexts = recordToasts(({ text }) => text);
  // Simulates a reload of the client before the user has read the toast.
  expect([await showStoredOutcomeAndGetSuccess(), await showStoredOutcomeAndGetSuccess()]).toEqual([true, true]);
  const outcomeText = expect.stringContaining("User scripts of the file are switched off");
  expect(toastTexts).toEqual([outcomeText, outcomeText]);
  // This outcome's toast is meant to be read for 8 seconds, and the stored outcome is only removed
  // after that time.
  clock.step(8000);
  taskTicker.runDueTasks();
  // The removal runs in a promise that nobody awaits, so the check is repeated until the outcome
  // is gone.
  await vi.waitFor(async () => expect(await showStoredOutcomeAndGetSuccess()).toBe(false));
});

test("restores all settings or none, whenever the host stops during an import", async () => {
  await scheduleTestImport(backupText);
  /** A host on which only the first `writes` writes reach the disk. */
  const createHostStoppingAfter = (writes: number) => {
    // Both stores count down this one number, so the limit applies to the order of writes across
    // settings and key-value storage.
    let remainingWrites = writes;
    const stopAfterWrites = <T extends object>(store: T): T =>
      new Proxy(store, {
        get: (target, name) => {
          const storeMethod = Reflect.get(target, name) as (...given: unknown[]) => unknown;
          // `get` and `all` work without limit, while calls of other methods use up the remaining
          // writes. Binding to the real store keeps its internal calls from being counted too.
          if (["get", "all"].includes(String(name))) return storeMethod.bind(target);
          // A promise that never settles imitates a stopped host: the import neither continues nor
          // gets an error that it could handle.
          return (...given: unknown[]) =>
            remainingWrites-- > 0 ? storeMethod.apply(target, given) : new Promise(() => undefined);
        },
      });
    return {
      ...testDevice,
      settings: stopAfterWrites(testDevice.settings),
      keyValue: stopAfterWrites(testDevice.keyValue),
    };
  };
  const importedThemes = [];
  for (let writes = 0; writes < 6; writes++) {
    // The import can't be awaited, because it may hang forever at a blocked write. The next line
    // gives it 20 ms to get as far as it can. Each round continues with what the earlier ones left
    // on the device.
    void PrefsBackupService.importIfScheduled(createHostStoppingAfter(writes));
    await vi.waitFor(() => new Promise((done) => setTimeout(done, 20)));
    const settingsAfterStop = await getSettings();
    importedThemes.push(settingsAfterStop.kuvo_theme);
    expect([settingsBefore, settingsAfter]).toContainEqual(settingsAfterStop);
  }
  // Without a write, the old theme remains. A single write is already enough for the new one, so
  // the settings have to be stored together in the import's first write, before any cleanup.
  expect(importedThemes).toEqual(["light", "dark", "dark", "dark", "dark", "dark"]);
  await PrefsBackupService.importIfScheduled(testDevice);
  expect(await getSettings()).toEqual(settingsAfter);
  expect(await showStoredOutcomeAndGetSuccess()).toBe(true);
});

test.each([
  ["this version", "kuvo_pendingBackupData"],
  ["an older version", "kuvo_shouldRestoreBackup"],
])(
  "drops a backup whose upload to the host by %s was interrupted, and reports the failed import",
  async (_, missingKey) => {
    await scheduleTestImport(backupText, "SecretKey");
    await testDevice.keyValue.remove(missingKey);
    // An incomplete upload must not stay behind: the import removes the remaining keys, including
    // the encryption key, so that a later start doesn't find half a backup.
    expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(false);
    expect(await getSettings()).toEqual(settingsBefore);
    for (const key of ["kuvo_shouldRestoreBackup", "kuvo_pendingBackupKey", "kuvo_pendingBackupData"])
      expect(await testDevice.keyValue.get(key)).toBeUndefined();
    expect(await testDevice.keyValue.get(importOutcomeKey)).toBe("failed");
  },
);

test("ignores an unreadable backup and doesn't try it again", async () => {
  // The text isn't JSON, so it is taken for an encrypted backup, and decrypting it with this key
  // doesn't give a JSON object either.
  await scheduleTestImport("bm8gYmFja3Vw", "key");
  expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(false);
  expect(await showStoredOutcomeAndGetSuccess()).toBe(false);
  expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(false);
  expect(await getSettings()).toEqual(settingsBefore);
});

test("signs out the previous player when another player's backup is restored", async () => {
  await scheduleTestImport("");
  await testDevice.settings.putAll([
    ["kuvo_alternativeKeysPlayer", 1],
    ["kuvo_trades", "of the first"],
    ["kuvo_jobAddiction", 4],
  ]);
  // Exported while player 1's data are stored. Only an encrypted backup brings back personal
  // settings such as `kuvo_alternativeKeysPlayer`, which is why the mode is private.
  const backupOfFirstPlayer = await PrefsBackupService.exportPrefs("key", "private");
  await testDevice.settings.putAll([
    ["kuvo_alternativeKeysPlayer", 2],
    ["kuvo_trades", "of the second"],
    ["kuvo_zendraStatsSpies", "of the second"],
  ]);
  // Returns the same user in both rounds below, even after the sign-out. A single sign-out
  // therefore shows that the second round recognises player 1 by the stored data.
  vi.spyOn(testDevice.cloud, "getCurrentUser").mockResolvedValue({ uid: "second" });
  const deleteDocumentSpy = vi.spyOn(testDevice.cloud, "deleteDocument").mockResolvedValue();
  const signOutSpy = vi.spyOn(testDevice.cloud, "signOut").mockResolvedValue();
  const endSessionSpy = vi.spyOn(testDevice.webViews, "endAndForgetGameSession").mockResolvedValue();
  const reminder = { purpose: "energy", subject: 1, due: 1, player: 2, checkedEvent: null };
  // A minute ahead, so that the second player's alarm is still pending when the import has to
  // remove it.
  const at = Date.now() + 60_000;
  await testDevice.alarms.setAlarm({
    id: "a",
    kind: "alarm",
    at,
    message: "Full",
    vibrate: false,
    silent: true,
    reminder,
  });
  for (let time = 0; time < 2; time++) {
    await PrefsBackupService.scheduleImport(backupOfFirstPlayer, "key");
    await PrefsBackupService.importIfScheduled(testDevice);
  }
  expect(signOutSpy).toHaveBeenCalledOnce();
  expect(endSessionSpy).toHaveBeenCalledOnce();
  expect(await testDevice.alarms.getScheduledAlarms()).toEqual([]);
  expect(deleteDocumentSpy.mock.calls).toEqual([["players", "second"]]);
  expect(await getSettings()).toMatchObject({
    kuvo_alternativeKeysPlayer: 1,
    kuvo_trades: "of the first",
    kuvo_jobAddiction: 4,
    kuvo_zendraStatsSpies: "",
  });
});

/** Encrypts a backup as old versions of the app did, without settings that they didn't know. */
const createOldBackup = (settings: object) =>
  Buffer.from(Buffer.from(JSON.stringify(settings)).map((byte) => byte ^ "k".charCodeAt(0))).toString("base64");
/**
 * Restores the same file twice and returns the settings. The key matches the one in
 * `createOldBackup`; for plain JSON it has no effect. Needs an existing `testDevice`.
 */
async function restoreTwice(text: string) {
  for (let time = 0; time < 2; time++) {
    await PrefsBackupService.scheduleImport(text, "k");
    expect(await PrefsBackupService.importIfScheduled(testDevice)).toBe(true);
  }
  return getSettings();
}

test("counts the data of an old backup as those of its player, and signs out the previous one", async () => {
  await scheduleTestImport("");
  await testDevice.settings.putAll([
    ["kuvo_alternativeKeysPlayer", 2],
    ["kuvo_vaultSharePlayer", 2],
    ["kuvo_awardsAllowed", true],
    ["kuvo_webViewTabs", "of the second"],
  ]);
  const endSessionSpy = vi.spyOn(testDevice.webViews, "endAndForgetGameSession").mockResolvedValue();
  const oldSettings = {
    kuvo_ownDetails: '{"userApiKey":"SecretOfFirst","userApiKeyValid":true,"player_id":1}',
    kuvo_alternativeOvikKey: "SecretForOvik",
    kuvo_vaultShareCurrent: "of the first",
  };
  // The old file doesn't contain `kuvo_alternativeKeysPlayer`, so the player comes from
  // `player_id` in `kuvo_ownDetails`. The vault data then belong to player 1, while the second
  // player's tabs and awards setting return to their defaults.
  expect(await restoreTwice(createOldBackup(oldSettings))).toMatchObject({
    ...oldSettings,
    kuvo_alternativeKeysPlayer: 1,
    kuvo_vaultSharePlayer: 1,
    kuvo_awardsAllowed: false,
    kuvo_webViewTabs: '{"tabsSave":[]}',
  });
  expect(endSessionSpy).toHaveBeenCalledOnce();
});

test.each([
  ["this version", () => PrefsBackupService.exportPrefs("k", "private")],
  ["a version that added all defaults", async () => createOldBackup({ ...defaultSettings, kuvo_theme: "light" })],
])(
  "keeps the player and newer backup times when restoring a backup from before the sign-in, by %s",
  async (_, save) => {
    await scheduleTestImport("");
    // Has to be saved before the player's settings are stored, so that the backup knows no player.
    // The first variant leaves out `kuvo_ownDetails` and the backup times, the second contains
    // them with default values.
    const backupOfNewUser = await save();
    const playerSettings = {
      kuvo_ownDetails: '{"userApiKey":"Secret","userApiKeyValid":true,"player_id":1}',
      kuvo_alternativeKeysPlayer: 1,
      kuvo_alternativeOvikKey: "SecretForOvik",
      kuvo_autoBackupLastLocalCreated: Date.now() + 1000,
      kuvo_autoBackupLastReminderShown: 7,
    };
    await testDevice.settings.putAll([...Object.entries(playerSettings), ["kuvo_theme", "dark"]]);
    // The stored backup time is a second later than the backup and must survive. The theme changes
    // from dark to light, which proves that the restore did take place.
    expect(await restoreTwice(backupOfNewUser)).toMatchObject({ ...playerSettings, kuvo_theme: "light" });
  },
);

test("counts restored tabs as used, because the browser would remove them as unused", async () => {
  await scheduleTestImport("");
  const tabs = [{ url: "a", lastUsedTime: 5 }, { url: "b" }];
  const { kuvo_webViewTabs } = await restoreTwice(
    createOldBackup({ kuvo_webViewTabs: JSON.stringify({ tabsSave: tabs }) }),
  );
  // Both the stored time 5 and the missing one become 0. The backup is encrypted because tabs are
  // personal settings, which a restore drops from unencrypted files.
  expect(JSON.parse(String(kuvo_webViewTabs)).tabsSave).toEqual(tabs.map((tab) => ({ ...tab, lastUsedTime: 0 })));
});

test("keeps the sender's notes out of shareable backups, and the receiver's notes when restoring an older one", async () => {
  // Places the same word in each kind of record that can hold a note, so that one search of the
  // exported text covers them. The target has an empty `personalNote` but a filled `noteBackup`,
  // and the faction's note is nested in its members.
  const sender = {
    kuvo_playerNotes: '[{"playerId":"7","note":"Lazy"}]',
    kuvo_playerNotesMigrationCompleted: false,
    kuvo_targetsList: ['{"player_id":7,"personalNote":"","noteBackup":"Lazy","colorBackup":"red"}'],
    kuvo_friendsList: ['{"player_id":7,"personalNote":"Lazy","noteBackup":null}'],
    kuvo_stakeouts: ['{"id":"7","personalNote":"Lazy"}'],
    kuvo_warFactions: ['{"members":{"7":{"memberId":7,"personalNotes":"Lazy"}}}'],
  };
  await scheduleTestImport("");
  await testDevice.settings.putAll(Object.entries(sender));
  expect(await PrefsBackupService.exportPrefs("", "shareable")).not.toContain("Lazy");

  const receiver = { kuvo_playerNotes: '[{"playerId":"7","note":"Mine"}]', kuvo_playerNotesMigrationCompleted: true };
  await testDevice.settings.putAll([...Object.entries(receiver), ["kuvo_friendsList", []]]);
  // This file still contains the notes, as older shareable files did. Its scope makes the restore
  // drop both note settings, so the receiver's values stay, and clear the copies within the player
  // lists.
  const settings = await restoreTwice(JSON.stringify({ ...sender, _backup_scope: "shareable" }));
  expect(settings).toMatchObject({ ...receiver, kuvo_friendsList: [expect.stringContaining('"player_id":7')] });
  expect(JSON.stringify(settings)).not.toContain("Lazy");
});

test("throws instead of exporting an empty backup when the settings can't be read", async () => {
  testDevice = await createTestPlatform();
  // If the failure were treated as empty settings, a private export would be filled with defaults,
  // and restoring it would reset the user's settings.
  vi.spyOn(testDevice.settings, "getAll").mockRejectedValue(new Error("broken"));
  await expect(PrefsBackupService.exportPrefs("key", "private")).rejects.toThrow("Your settings can't be read");
});
