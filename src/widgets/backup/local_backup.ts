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

/** Saves a backup as a file. False: the player doesn't have it. */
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
  // Many browsers hand over only kinds of files that they know.
  if (shared === "unavailable") shared = await clientDevice.shareFile(`${name}.txt`, text, "text/plain");
  if (shared === "unavailable") tellError('This browser can\'t hand files to other apps. Use "Local Save".');
  if (shared !== "success") return false;
  await rememberBackup();
  return true;
}

/** "Save": the player chooses for whom the file is, and where it goes. */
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

/** Null: it is no text, or larger than any backup. */
export function textOf(bytes: Uint8Array): string | null {
  if (bytes.length > maxFileBytes) return null;
  try {
    return decodeUtf8(bytes);
  } catch {
    return null;
  }
}

export interface OpenedBackup {
  /** As the file has them. */
  count: number;
  isShareable: boolean;
  hasOthersScripts: boolean;
  /** So many of its scripts run from then on. */
  startedScripts: number;
  /** So many entries are too long to be taken. */
  tooLong: number;
}

/** What the player is to know of a file before they take it. */
export const summaryOf = (text: string, content: BackupContent): OpenedBackup => ({
  count: content.entryCount,
  isShareable: inspectBackup(text).mode === "shareable",
  hasOthersScripts: hasScriptsOfOthers(content),
  startedScripts: countStartedScripts(content),
  tooLong: content.skippedCount,
});

/** Null: there is nothing to restore, and the player knows why. */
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

/** The file is taken in while the page loads anew. What this one still wants to store would belong to the old settings. */
export async function restoreBackup(text: string, key: string) {
  try {
    await PrefsBackupService.scheduleImport(text, key);
  } catch (error) {
    // The host ended meanwhile, so this page loads anew by itself.
    showFailedImport();
    throw error;
  }
  find("HostConnection")?.close();
  reloadClient();
}

/** Some apps only take text files. Of several with the same name browsers number the later ones: "x.kuvo (1).txt". */
const isNamedAsBackup = (name: string) => /\.kuvo\b[^.]*(\.txt)?$/i.test(name);

/** "Restore": the player picks a file and sees what is in it first. */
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
