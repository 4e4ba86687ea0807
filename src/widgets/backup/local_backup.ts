import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import {
  type BackupContent,
  type BackupExportMode,
  countStartedScripts,
  getBackupFileName,
  hasKnownSettings,
  hasScriptsOfOthers,
  inspectBackup,
  maxFileBytes,
  readBackup,
} from "../../services/backup/backup_format.ts";
import { showFailedImport } from "../../services/backup/import_outcome.ts";
import { PrefsBackupService } from "../../services/backup/prefs_backup_service.ts";
import { prefs } from "../../services/prefs.ts";
import { reloadClient } from "../../services/reload_client.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { decodeUtf8 } from "../../utils/utf8.ts";

const tell = (text: string, color: number) => void showToast({ text, color, seconds: 4, subject: "backup" });
export const tellSuccess = (text: string) => tell(text, toastColors.green);
export const tellError = (text: string) => tell(text, toastColors.red);
export const tellInfo = (text: string) => tell(text, toastColors.blue);

const type = "application/octet-stream";

const rememberBackup = () => prefs.setAutoBackupLastLocalCreated(clock.now());

/** Saves a backup as a file. Returns false if the user reports that the file wasn't saved. */
export async function createBackup(key: string, mode: BackupExportMode = "private"): Promise<boolean> {
  const name = getBackupFileName(mode, clock.date());
  const text = await PrefsBackupService.exportPrefs(key, mode);
  await platform().clientDevice.saveFile(name, text, type);
  if (!(await the("Navigation").openDialog("BackupKeptDialog", { name }))) return false;
  await rememberBackup();
  return true;
}

async function shareBackup(key: string, mode: BackupExportMode): Promise<boolean> {
  const { clientDevice } = platform();
  const name = getBackupFileName(mode, clock.date());
  const text = await PrefsBackupService.exportPrefs(key, mode);
  let shared = await clientDevice.shareFile(name, text, type);
  // Many browsers only share files of known types.
  if (shared === "unavailable") shared = await clientDevice.shareFile(`${name}.txt`, text, "text/plain");
  if (shared === "unavailable") tellError('This browser can\'t hand files to other apps. Use "Local Save".');
  if (shared !== "success") return false;
  await rememberBackup();
  return true;
}

/** Lets the user choose the kind of backup and where to save it, then creates the backup. */
export async function saveBackup() {
  const chosen = await the("Navigation").openDialog("CreateBackupDialog", {});
  if (!chosen) return;
  const { to, mode, key } = chosen;
  if (mode === "private" && key === "") {
    tellError("No key entered");
    return;
  }
  try {
    const isSaved = await (to === "local" ? createBackup : shareBackup)(key, mode);
    if (isSaved) tellSuccess("Backup saved");
  } catch (error) {
    tellError(`Error creating backup: ${errorText(error)}`);
  }
}

/** Returns null if the file isn't text or is larger than any backup. */
export function textOf(bytes: Uint8Array): string | null {
  if (bytes.length > maxFileBytes) return null;
  try {
    return decodeUtf8(bytes);
  } catch {
    return null;
  }
}

export interface OpenedBackup {
  /** Number of settings in the file. */
  count: number;
  isShareable: boolean;
  hasOthersScripts: boolean;
  /** Number of scripts in the file that will run after the import. */
  startedScripts: number;
  /** Number of entries that are left out because they are too long. */
  tooLong: number;
}

/** Returns what the user should know about a backup before importing it. */
export const summaryOf = (text: string, content: BackupContent): OpenedBackup => ({
  count: content.entryCount,
  isShareable: inspectBackup(text).mode === "shareable",
  hasOthersScripts: hasScriptsOfOthers(content),
  startedScripts: countStartedScripts(content),
  tooLong: content.skippedCount,
});

/** Decrypts and checks a backup. If it can't be restored, shows an error and returns null. */
export function openBackup(text: string, key: string, fault: string): OpenedBackup | null {
  try {
    const content = readBackup(text, key);
    if (!hasKnownSettings(content)) {
      tellError("No matching preferences found in backup!");
      return null;
    }
    return summaryOf(text, content);
  } catch {
    tellError(fault);
    return null;
  }
}

/**
 * Schedules the import, which the host runs while the app reloads. Closes the connection first, so that this page can't
 * store values over the imported settings.
 */
export async function restoreBackup(text: string, key: string) {
  try {
    await PrefsBackupService.scheduleImport(text, key);
  } catch (error) {
    // The host has ended meanwhile, so the app will reload by itself.
    showFailedImport();
    throw error;
  }
  find("HostConnection")?.close();
  reloadClient();
}

/**
 * Accepts "x.kuvo.txt", since some apps only accept text files, and "x.kuvo (1).txt", since browsers number files with
 * the same name.
 */
const isNamedAsBackup = (name: string) => /\.kuvo\b[^.]*(\.txt)?$/i.test(name);

/** Lets the user pick a backup file, shows what is in it, and restores it after a confirmation. */
export async function restoreFromFile() {
  const [file] = await platform().clientDevice.pickFiles("");
  if (!file) return;
  if (!isNamedAsBackup(file.name)) {
    tellError("Select a .kuvo file");
    return;
  }
  const fault = "Invalid key or corrupt file";
  const text = textOf(file.bytes);
  if (text === null) {
    tellError(file.bytes.length > maxFileBytes ? "This file is too large for a backup" : fault);
    return;
  }
  const navigation = the("Navigation");
  const key = inspectBackup(text).isProtected
    ? ((await navigation.openDialog("BackupKeyDialog", {})) ?? "").trim()
    : null;
  if (key === "") return;
  const opened = openBackup(text, key ?? "", fault);
  if (opened && (await navigation.openDialog("ConfirmRestoreDialog", { ...opened })))
    await restoreBackup(text, key ?? "");
}
