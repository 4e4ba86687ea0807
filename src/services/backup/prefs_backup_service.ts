import type { HostServices } from "../../platform/host_services.ts";
import { platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { cancelAllExceptRemindersSetByPlayer } from "../notifications_of_other_players.ts";
import { backgroundSettingKeys } from "../prefs.ts";
import { PrefsDatabase } from "../prefs_database.ts";
import {
  type BackupContent,
  type BackupExportMode,
  createBackupText,
  hasUntrustedScripts,
  readBackup,
} from "./backup_format.ts";
import { type ImportOutcome, importOutcomeKey } from "./import_outcome.ts";
import { adaptSettingsToDevice, playerIdSettingKey, resetMissingPersonalSettings } from "./restored_settings.ts";

const logBackup = (text: string) => log(text, "Backup");

/** Exports all settings to a file, and restores them from one. */
export const PrefsBackupService = {
  /** Returns the content of a backup file. Throws if the settings can't be read. */
  async exportPrefs(key: string, mode: BackupExportMode): Promise<string> {
    const storedSettings = await PrefsDatabase.getAll();
    // Refuses to export an empty result, because even a new installation has stored settings.
    if (storedSettings.size === 0) throw new Error("Your settings can't be read");
    const backupText = createBackupText(storedSettings, key, mode, clock.now());
    logBackup(`A ${mode} backup was made`);
    return backupText;
  },

  /**
   * Stores the file in the host, which restores it when the client is reloaded next, before the client reads any
   * setting. The caller has to reload the client.
   */
  async scheduleImport(text: string, key: string) {
    const { keyValue } = platform();
    await keyValue.set("kuvo_shouldRestoreBackup", true);
    await keyValue.set("kuvo_pendingBackupKey", key);
    // Comes last, because each later write would store the whole file again.
    await keyValue.set("kuvo_pendingBackupData", text);
  },

  /**
   * Restores a scheduled backup; runs on the host. Either all settings are restored or none. If the host stops before
   * the file is deleted, the import starts again with the next client, with the same result.
   */
  async importIfScheduled(host: HostServices): Promise<boolean> {
    const { keyValue } = host;
    const isScheduled = (await keyValue.get("kuvo_shouldRestoreBackup")) === true;
    const backupText = await keyValue.get("kuvo_pendingBackupData");
    if (!isScheduled && backupText === undefined) return false;
    let outcome: ImportOutcome = "failed";
    const keysToRemove = ["kuvo_shouldRestoreBackup", "kuvo_pendingBackupKey", "kuvo_pendingBackupData"];
    try {
      const backupKey = await keyValue.get("kuvo_pendingBackupKey");
      // Older versions stored the file first, and the other two values only once it had arrived.
      if (!isScheduled || typeof backupText !== "string" || typeof backupKey !== "string")
        throw new Error("The file was cut short on its way here");
      const backupContent = readBackup(backupText, backupKey);
      await signOutOtherPlayerAndRestoreSettings(backupContent, host);
      // Deletes the copies for background work. The client creates them again.
      keysToRemove.push(...backgroundSettingKeys.filter((key) => backupContent.settingsToRestore.has(key)));
      outcome = hasUntrustedScripts(backupContent) ? "restored with others' scripts" : "restored";
    } catch (error) {
      logBackup(`ERROR: Failed to restore backup: ${errorText(error)}`);
    }
    // Keeps the stored result if only leftovers of a finished import were found.
    const isOutcomeNew = isScheduled || (await keyValue.get(importOutcomeKey)) === undefined;
    // Changes all keys at once: the store then writes its file only once, and without the large backup.
    await Promise.all([
      isOutcomeNew && keyValue.set(importOutcomeKey, outcome),
      ...keysToRemove.map((key) => keyValue.remove(key)),
    ]);
    return outcome !== "failed";
  },
};

/** Maximum time for signing out the previous player. The client can't start until then. */
const maxSignOutMs = 5000;

/**
 * Signs out the previous player: ends their session on the game's website and in the cloud, and removes their alerts.
 * Keeps the login and the alerts of the new player.
 */
async function signOutPreviousPlayer(newPlayerId: number, host: HostServices) {
  const { cloud, push, webViews, liveUpdates } = host;
  const logFailure = (work: Promise<unknown>, description: string) =>
    work.catch((error) => logBackup(`The last player's ${description}: ${errorText(error)}`));
  // Deletes the device's push token. The alert server would otherwise keep sending the previous player's alerts to this
  // device, and keep using their API key.
  unawaited(push.deleteTokensOfAllBrowsers(), "push address");
  const cloudUser = await cloud.getCurrentUser().catch(() => null);
  if (cloudUser) unawaited(cloud.deleteDocument("players", cloudUser.uid), "alert document");
  const logOutAndCloseTabs = async () => {
    await webViews.endAndForgetGameSession();
    for (const view of await webViews.getViewIds()) await webViews.dispose(view);
  };
  const all = Promise.all([
    logFailure(cloud.signOut(), "cloud user"),
    logFailure(logOutAndCloseTabs(), "browser"),
    logFailure(host.gameLogin.deleteStoredLogin(newPlayerId), "login"),
    logFailure(host.awardsWebsite.signOut(), "awards"),
    logFailure(liveUpdates.end("travel"), "flight"),
    logFailure(liveUpdates.end("racing"), "race"),
    logFailure(cancelAllExceptRemindersSetByPlayer(newPlayerId), "alerts"),
  ]);
  await logFailure(withTimeout(all, maxSignOutMs, new Error("It takes too long")), "things");
}

async function signOutOtherPlayerAndRestoreSettings(
  { settingsToRestore: restoredSettings }: BackupContent,
  host: HostServices,
) {
  const { settings: database } = host;
  await adaptSettingsToDevice(restoredSettings, database);
  const previousPlayerId = await database.get(playerIdSettingKey);
  const newPlayerId = restoredSettings.get(playerIdSettingKey);
  // Signs out before writing the settings. If the host stops in between, the repeated import still knows the previous
  // player.
  if (previousPlayerId && typeof newPlayerId === "number" && newPlayerId !== previousPlayerId) {
    await signOutPreviousPlayer(newPlayerId, host);
    resetMissingPersonalSettings(restoredSettings);
  }
  await database.putAll([...restoredSettings]);
  logBackup(`Backup restored successfully: ${restoredSettings.size} settings`);
}
