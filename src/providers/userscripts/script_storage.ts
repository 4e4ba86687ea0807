import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { decodeUserScriptList, encodeUserScriptList, isUserScriptListEncoded } from "../../services/encoded_scripts.ts";
import { prefs } from "../../services/prefs.ts";
import { computeChecksum } from "../../utils/checksum.ts";
import { errorText, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { decodeUtf8OrThrow } from "../../utils/utf8.ts";

const userScriptListBackupPath = "backup/userscripts_backup.json";

export const logScriptMessage = (text: string) => log(text, "UserScriptsProvider");

/** Sends a caught error to the crash reports, and shows the text to users who have enabled debug messages. */
export function reportScriptError(text: string, error: unknown) {
  logErrorToCrashlytics(text, error);
  logToUser(text);
}

/** Stores the userscripts as JSON text in the settings, with a copy in a backup file. */
export const userScriptListStorage = {
  /** Loads the stored list. Resolves to null if there is none or if it can't be decoded. */
  async loadJsonText(): Promise<string | null> {
    const stored = await prefs.getUserScriptsList();
    if (stored === null || !isUserScriptListEncoded(stored)) {
      if (stored !== null) logScriptMessage("📜 UserScripts loaded from legacy format");
      return stored;
    }
    try {
      const text = decodeUserScriptList(stored);
      logScriptMessage("📜 UserScripts loaded from new Base64 format");
      return text;
    } catch (error) {
      const problem = `error decoding Base64 userscripts. Error: ${errorText(error)}`;
      logErrorToCrashlytics(`UserScriptsProvider: ${problem}`, error);
      logToUser(`Kuvo ${problem}`);
      return null;
    }
  },

  saveJsonText: (text: string) => prefs.setUserScriptsList(encodeUserScriptList(text)),

  async loadBackup(): Promise<string | null> {
    try {
      const bytes = await platform().files.read("documents", userScriptListBackupPath);
      return bytes && decodeUtf8OrThrow(bytes);
    } catch (error) {
      logScriptMessage(`📜❌ Error reading backup file: ${errorText(error)}`);
      logErrorToCrashlytics(`Kuvo error reading backup file. Error: ${errorText(error)}`, error);
      return null;
    }
  },

  /**
   * Saves the backup file unless it already has this text, as a phone needs seconds to send the text of many scripts.
   * Errors are only reported; never rejects.
   */
  async saveBackup(text: string) {
    const { files } = platform();
    try {
      const checksum = await files.getChecksum("documents", userScriptListBackupPath);
      if (checksum !== computeChecksum(text)) await files.write("documents", userScriptListBackupPath, text);
    } catch (error) {
      logScriptMessage(`📜❌ Error writing backup file: ${errorText(error)}`);
      logErrorToCrashlytics(`UserScriptsProvider: Kuvo error writing backup file. Error: ${errorText(error)}`, error);
    }
  },
};
