import { afterEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { prefs } from "../prefs.ts";
import { importOutcomeKey, showImportOutcome } from "./import_outcome.ts";
import { PrefsBackupService } from "./prefs_backup_service.ts";

let device: TestPlatform;
afterEach(() => device.end());

const settingsBefore = {
  kuvo_theme: "light",
  kuvo_appVersion: "5",
  kuvo_defaultTimeZone: "local",
  kuvo_showWikiInDrawer: false,
};
async function scheduled(text: string, key = "") {
  device = await testPlatform();
  await device.settings.putAll(Object.entries(settingsBefore));
  await prefs.syncBackgroundPrefs();
  await PrefsBackupService.scheduleImport(text, key);
}
const getSettings = async () => Object.fromEntries(await device.settings.all());
const settingsAfter = {
  ...settingsBefore,
  kuvo_theme: "dark",
  kuvo_defaultTimeZone: "zendra",
  kuvo_userScriptsList: "[]",
  kuvo_userScriptsGlobalDisableState: "",
};
const file = JSON.stringify({
  kuvo_theme: "dark",
  kuvo_defaultTimeZone: "zendra",
  kuvo_appVersion: "4",
  kuvo_userScriptsList: "[]",
});

test("restores a scheduled backup once, and updates the copies for background work", async () => {
  await scheduled(file);
  expect(await getSettings()).toEqual(settingsBefore);
  expect(await PrefsBackupService.importIfScheduled(device)).toBe(true);
  expect(await getSettings()).toEqual(settingsAfter);
  await prefs.syncBackgroundPrefs();
  expect(await device.keyValue.get("kuvo_defaultTimeZone")).toBe("zendra");
  expect(await device.keyValue.get("kuvo_pendingBackupData")).toBeUndefined();
  expect(await PrefsBackupService.importIfScheduled(device)).toBe(false);
  const toastTexts = recordToasts(({ text }) => text);
  // The client reloads before the user has read the toast.
  expect([await showImportOutcome(), await showImportOutcome()]).toEqual([true, true]);
  const text = expect.stringContaining("User scripts of the file are switched off");
  expect(toastTexts).toEqual([text, text]);
  clock.step(8000);
  ticker.tick();
  await vi.waitFor(async () => expect(await showImportOutcome()).toBe(false));
});

test("restores all settings or none, whenever the host stops during an import", async () => {
  await scheduled(file);
  /** A host on which only the first `writes` writes reach the disk. */
  const createHostStoppingAfter = (writes: number) => {
    let remainingWrites = writes;
    const stopAfterWrites = <T extends object>(store: T): T =>
      new Proxy(store, {
        get: (target, name) => {
          const method = Reflect.get(target, name) as (...given: unknown[]) => unknown;
          if (["get", "all"].includes(String(name))) return method.bind(target);
          return (...given: unknown[]) =>
            remainingWrites-- > 0 ? method.apply(target, given) : new Promise(() => undefined);
        },
      });
    return { ...device, settings: stopAfterWrites(device.settings), keyValue: stopAfterWrites(device.keyValue) };
  };
  const states = [];
  for (let writes = 0; writes < 6; writes++) {
    void PrefsBackupService.importIfScheduled(createHostStoppingAfter(writes));
    await vi.waitFor(() => new Promise((done) => setTimeout(done, 20)));
    const state = await getSettings();
    states.push(state.kuvo_theme);
    expect([settingsBefore, settingsAfter]).toContainEqual(state);
  }
  expect(states).toEqual(["light", "dark", "dark", "dark", "dark", "dark"]);
  await PrefsBackupService.importIfScheduled(device);
  expect(await getSettings()).toEqual(settingsAfter);
  expect(await showImportOutcome()).toBe(true);
});

test("drops a backup whose upload to the host was interrupted, and reports the failed import", async () => {
  await scheduled(file, "SecretKey");
  await device.keyValue.remove("kuvo_shouldRestoreBackup");
  expect(await PrefsBackupService.importIfScheduled(device)).toBe(false);
  expect(await getSettings()).toEqual(settingsBefore);
  expect(await device.keyValue.get("kuvo_pendingBackupKey")).toBeUndefined();
  expect(await device.keyValue.get("kuvo_pendingBackupData")).toBeUndefined();
  expect(await device.keyValue.get(importOutcomeKey)).toBe("failed");
});

test("ignores an unreadable backup and doesn't try it again", async () => {
  await scheduled("bm8gYmFja3Vw", "key");
  expect(await PrefsBackupService.importIfScheduled(device)).toBe(false);
  expect(await showImportOutcome()).toBe(false);
  expect(await PrefsBackupService.importIfScheduled(device)).toBe(false);
  expect(await getSettings()).toEqual(settingsBefore);
});

test("signs out the previous player when another player's backup is restored", async () => {
  await scheduled("");
  await device.settings.putAll([
    ["kuvo_alternativeKeysPlayer", 1],
    ["kuvo_trades", "of the first"],
    ["kuvo_jobAddiction", 4],
  ]);
  const backup = await PrefsBackupService.exportPrefs("key", "private");
  await device.settings.putAll([
    ["kuvo_alternativeKeysPlayer", 2],
    ["kuvo_trades", "of the second"],
    ["kuvo_zendraStatsSpies", "of the second"],
  ]);
  vi.spyOn(device.cloud, "currentUser").mockResolvedValue({ uid: "second" });
  const deletes = vi.spyOn(device.cloud, "deleteDocument").mockResolvedValue();
  const leaves = vi.spyOn(device.cloud, "signOut").mockResolvedValue();
  const logsOut = vi.spyOn(device.webViews, "endSession").mockResolvedValue();
  const reminder = { purpose: "energy", subject: 1, due: 1, player: 2 };
  const at = Date.now() + 60_000;
  await device.alarms.set({ id: "a", kind: "alarm", at, message: "Full", vibrate: false, silent: true, reminder });
  for (let time = 0; time < 2; time++) {
    await PrefsBackupService.scheduleImport(backup, "key");
    await PrefsBackupService.importIfScheduled(device);
  }
  expect(leaves).toHaveBeenCalledOnce();
  expect(logsOut).toHaveBeenCalledOnce();
  expect(await device.alarms.pending()).toEqual([]);
  expect(deletes.mock.calls).toEqual([["players", "second"]]);
  expect(await getSettings()).toMatchObject({
    kuvo_alternativeKeysPlayer: 1,
    kuvo_trades: "of the first",
    kuvo_jobAddiction: 4,
    kuvo_zendraStatsSpies: "",
  });
});

test("throws instead of exporting an empty backup when the settings can't be read", async () => {
  device = await testPlatform();
  vi.spyOn(device.settings, "all").mockRejectedValue(new Error("broken"));
  await expect(PrefsBackupService.exportPrefs("key", "private")).rejects.toThrow("Your settings can't be read");
});
