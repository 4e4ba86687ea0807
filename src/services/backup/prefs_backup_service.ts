import { type HostServices, platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { forgetAlertsOfOthers } from "../alerts_of_others.ts";
import { mirroredKeys } from "../prefs.ts";
import { PrefsDatabase } from "../prefs_database.ts";
import {
  type BackupContent,
  type BackupExportMode,
  hasOthersScripts,
  readBackup,
  writeBackup,
} from "./backup_format.ts";
import { type ImportOutcome, outcomeKey } from "./import_outcome.ts";

const note = (text: string) => log(text, "Backup");

/** All settings as a file, and back from it. */
export const PrefsBackupService = {
  /** Throws when there is nothing to save. */
  async exportPrefs(key: string, mode: BackupExportMode): Promise<string> {
    const stored = await PrefsDatabase.getAll();
    // Even a new installation has some.
    if (stored.size === 0) throw new Error("Your settings can't be read");
    const text = writeBackup(stored, key, mode, clock.now());
    note(`A ${mode} backup was made`);
    return text;
  },

  /** The host takes the file in before the next page reads its first setting. */
  async scheduleImport(text: string, key: string) {
    const { keyValue } = platform();
    await keyValue.set("kuvo_pendingBackupData", text);
    await keyValue.set("kuvo_pendingBackupKey", key);
    await keyValue.set("kuvo_shouldRestoreBackup", true);
  },

  /**
   * Runs in the host. All settings of the file are stored or none; cut short before it has forgotten the file, it begins
   * again with the next page and comes to the same.
   */
  async importIfScheduled(host: HostServices): Promise<boolean> {
    const { keyValue } = host;
    const isScheduled = (await keyValue.get("kuvo_shouldRestoreBackup")) === true;
    const text = await keyValue.get("kuvo_pendingBackupData");
    if (!isScheduled && text === undefined) return false;
    let outcome: ImportOutcome = "failed";
    try {
      if (!isScheduled) throw new Error("The file was cut short on its way here");
      const key = await keyValue.get("kuvo_pendingBackupKey");
      if (typeof text !== "string" || typeof key !== "string") throw new Error("The file is gone");
      const content = readBackup(text, key);
      await restore(content, host);
      outcome = hasOthersScripts(content) ? "restored with others' scripts" : "restored";
    } catch (error) {
      note(`ERROR: Failed to restore backup: ${errorText(error)}`);
    }
    // What is left of an import that had come to its end says nothing new of it.
    if (isScheduled || (await keyValue.get(outcomeKey)) === undefined) await keyValue.set(outcomeKey, outcome);
    await keyValue.set("kuvo_shouldRestoreBackup", false);
    await keyValue.remove("kuvo_pendingBackupKey");
    await keyValue.remove("kuvo_pendingBackupData");
    return outcome !== "failed";
  },
};

/** The page waits meanwhile. */
const mostPartingMs = 5000;
const playerKey = "kuvo_alternativeKeysPlayer";

/** Nothing goes on for whoever had the app before: neither in the cloud, nor on the game's website, nor in alerts. */
async function partFromLast(player: number, host: HostServices) {
  const { cloud, push, webViews, liveUpdates } = host;
  const tried = (work: Promise<unknown>, what: string) =>
    work.catch((error) => note(`The last player's ${what}: ${errorText(error)}`));
  // The alert server would go on taking this device for theirs, and asking the game with their key.
  unawaited(push.deleteToken(), "push address");
  const user = await cloud.currentUser().catch(() => null);
  if (user) unawaited(cloud.deleteDocument("players", user.uid), "alert document");
  const closeTabs = async () => {
    await webViews.endSession();
    for (const view of await webViews.list()) await webViews.dispose(view);
  };
  const all = Promise.all([
    tried(cloud.signOut(), "cloud user"),
    tried(closeTabs(), "browser"),
    tried(host.gameLogin.forget(player), "login"),
    tried(host.awards.signOut(), "awards"),
    tried(liveUpdates.end("travel"), "flight"),
    tried(liveUpdates.end("racing"), "race"),
    tried(forgetAlertsOfOthers(player), "alerts"),
  ]);
  await tried(inTime(all, mostPartingMs, new Error("It takes too long")), "things");
}

async function restore({ settings: taken }: BackupContent, host: HostServices) {
  const { settings: database, keyValue } = host;
  const last = await database.get(playerKey);
  const next = taken.get(playerKey);
  // Before the settings: cut short, the import begins again and still knows whose place it was.
  if (last && typeof next === "number" && next !== last) await partFromLast(next, host);
  await database.putAll([...taken]);
  // The page makes the copies for background work anew.
  for (const key of mirroredKeys) if (taken.has(key)) await keyValue.remove(key);
  note(`Backup restored successfully: ${taken.size} settings`);
}
