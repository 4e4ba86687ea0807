import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import {
  type BackupContent,
  type BackupExportMode,
  countScriptsRunningAfterRestore,
  describeBackupContents,
  getBackupFileName,
  hasKnownSettings,
  hasUntrustedScripts,
  inspectBackup,
  maxBackupBytes,
  readBackup,
  selectSettingsForBackup,
} from "../../services/backup/backup_format.ts";
import { showImportFailedToast } from "../../services/backup/import_outcome.ts";
import { PrefsBackupService } from "../../services/backup/prefs_backup_service.ts";
import { prefs } from "../../services/prefs.ts";
import { PrefsDatabase } from "../../services/prefs_database.ts";
import { reloadClient } from "../../services/reload_client.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { decodeUtf8OrThrow } from "../../utils/utf8.ts";

const showBackupToast = (text: string, color: number) => void showToast({ text, color, seconds: 4, subject: "backup" });
export const showBackupSuccessToast = (text: string) => showBackupToast(text, toastPalette.green);
export const showBackupErrorToast = (text: string) => showBackupToast(text, toastPalette.red);
export const showBackupInfoToast = (text: string) => showBackupToast(text, toastPalette.blue);

const backupMimeType = "application/octet-stream";

const storeBackupTime = () => prefs.setAutoBackupLastLocalCreated(clock.now());

/** Creates a backup and saves it as a file. Returns false if the user reports that the file wasn't saved. */
export async function createAndSaveBackup(key: string, mode: BackupExportMode = "private"): Promise<boolean> {
  const name = getBackupFileName(mode, clock.date());
  const text = await PrefsBackupService.exportPrefs(key, mode);
  await platform().clientDevice.saveFile(name, text, backupMimeType);
  if (!(await the("Navigation").openDialog("ConfirmBackupSavedDialog", { fileName: name }))) return false;
  await storeBackupTime();
  return true;
}

/** Creates a backup and hands it to another app. Returns false if the user cancels or the browser can't do it. */
async function createAndSendBackupToOtherApp(key: string, mode: BackupExportMode): Promise<boolean> {
  const { clientDevice } = platform();
  const name = getBackupFileName(mode, clock.date());
  const text = await PrefsBackupService.exportPrefs(key, mode);
  let shareResult = await clientDevice.shareFile(name, text, backupMimeType);
  // Tries again with a ".txt" name, because many browsers share only files of known types.
  if (shareResult === "unavailable") shareResult = await clientDevice.shareFile(`${name}.txt`, text, "text/plain");
  if (shareResult === "unavailable")
    showBackupErrorToast('This browser can\'t hand files to other apps. Use "Local Save".');
  if (shareResult !== "success") return false;
  await storeBackupTime();
  return true;
}

/** Asks the user for the kind of backup and where to save it, then creates the backup. */
export async function askOptionsAndCreateBackup() {
  const settings = await PrefsDatabase.getAll();
  const backupOptions = await the("Navigation").openDialog("LocalBackupOptionsDialog", {
    contentsByMode: {
      private: describeBackupContents(selectSettingsForBackup(settings, "private")),
      shareable: describeBackupContents(selectSettingsForBackup(settings, "shareable")),
    },
  });
  if (!backupOptions) return;
  const { destination, privateOrShareable, encryptionKey } = backupOptions;
  if (privateOrShareable === "private" && encryptionKey === "") {
    showBackupErrorToast("No key entered");
    return;
  }
  try {
    const isSaved = await (destination === "local" ? createAndSaveBackup : createAndSendBackupToOtherApp)(
      encryptionKey,
      privateOrShareable,
    );
    if (isSaved) showBackupSuccessToast("Backup saved");
  } catch (error) {
    showBackupErrorToast(`Error creating backup: ${errorText(error)}`);
  }
}

/** Converts the bytes of a file to text. Returns null if the file isn't text or is larger than any backup. */
export function decodeBackupTextOrNull(bytes: Uint8Array): string | null {
  if (bytes.length > maxBackupBytes) return null;
  try {
    return decodeUtf8OrThrow(bytes);
  } catch {
    return null;
  }
}

export interface BackupSummary {
  /** Number of settings in the file. */
  settingCount: number;
  /** The file's lists with their lengths, as text. */
  contents: string;
  isShareable: boolean;
  /** Whether the file contains userscripts that may be another player's, because it isn't encrypted. */
  hasUntrustedScripts: boolean;
  /** Whether the file contains personal data that aren't restored, because it isn't encrypted. */
  hasUnrestoredPersonalData: boolean;
  /** Number of scripts in the file that will run after the import. */
  scriptCountRunningAfterRestore: number;
  /** Number of entries that aren't restored, because this version doesn't know them and they are larger than 1 MB. */
  unrestoredOversizedEntryCount: number;
}

/** Returns what the user should know about a backup before importing it. */
export const summarizeBackup = (content: BackupContent): BackupSummary => ({
  settingCount: content.entryCount,
  contents: describeBackupContents(content.settingsToRestore),
  isShareable: content.mode === "shareable",
  hasUntrustedScripts: hasUntrustedScripts(content),
  hasUnrestoredPersonalData: content.hasUnrestoredPersonalData,
  scriptCountRunningAfterRestore: countScriptsRunningAfterRestore(content),
  unrestoredOversizedEntryCount: content.oversizedEntryCount,
});

/** Decrypts and checks a backup. If it can't be restored, shows an error and returns null. */
export function readSummaryOrShowError(text: string, key: string, errorMessage: string): BackupSummary | null {
  try {
    const content = readBackup(text, key);
    if (!hasKnownSettings(content)) {
      showBackupErrorToast("No matching preferences found in backup!");
      return null;
    }
    return summarizeBackup(content);
  } catch {
    showBackupErrorToast(errorMessage);
    return null;
  }
}

/**
 * Schedules the import, which the host runs while the app reloads. Closes the connection first, so that this page can't
 * store values over the imported settings.
 */
export async function restoreBackupAndReload(text: string, key: string) {
  try {
    await PrefsBackupService.scheduleImport(text, key);
  } catch (error) {
    // Shows an error but doesn't reload: after a restart of the host, which makes this step fail, the app reloads by
    // itself.
    showImportFailedToast();
    throw error;
  }
  find("HostConnection")?.close();
  reloadClient();
}

/**
 * Accepts "x.kuvo.txt", since some apps only accept text files, and "x.kuvo (1).txt", since browsers number files with
 * the same name.
 */
const isBackupFileName = (name: string) => /\.kuvo\b[^.]*(\.txt)?$/i.test(name);

/** Lets the user pick a backup file, shows what is in it, and restores it after a confirmation. */
export async function restoreBackupFromFile() {
  const [file] = await platform().clientDevice.pickFiles("");
  if (!file) return;
  if (!isBackupFileName(file.name)) {
    showBackupErrorToast("Select a .kuvo file");
    return;
  }
  const invalidFileError = "Invalid key or corrupt file";
  const text = decodeBackupTextOrNull(file.bytes);
  if (text === null) {
    showBackupErrorToast(file.bytes.length > maxBackupBytes ? "This file is too large for a backup" : invalidFileError);
    return;
  }
  const navigation = the("Navigation");
  const key = inspectBackup(text).isProtected
    ? ((await navigation.openDialog("BackupDecryptionKeyDialog", {})) ?? "").trim()
    : null;
  if (key === "") return;
  const backupSummary = readSummaryOrShowError(text, key ?? "", invalidFileError);
  if (backupSummary && (await navigation.openDialog("ConfirmRestoreDialog", { ...backupSummary })))
    await restoreBackupAndReload(text, key ?? "");
}
