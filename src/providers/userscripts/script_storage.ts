import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { fromBase64, toBase64 } from "../../utils/base64.ts";
import { errorText, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";

const encodedMark = "KUVO_B64:";
const backupName = "backup/userscripts_backup.json";

export const note = (text: string) => log(text, "UserScriptsProvider");

/** Tells of a caught error where it is noticed: the crash reports, and players who switched debug messages on. */
export function reportError(text: string, error: unknown) {
  logErrorToCrashlytics(text, error);
  logToUser(text);
}

const utf8 = (bytes: Uint8Array) => new TextDecoder("utf-8", { fatal: true }).decode(bytes);

/** The list of scripts as JSON text: in the settings, and once more as a file that heals them. */
export const scriptStorage = {
  /** Null: nothing is stored, or nothing that can be decoded. */
  async read(): Promise<string | null> {
    const stored = await prefs.getUserScriptsList();
    if (!stored?.startsWith(encodedMark)) {
      if (stored !== null) note("📜 UserScripts loaded from legacy format");
      return stored;
    }
    try {
      const text = utf8(fromBase64(stored.slice(encodedMark.length)));
      note("📜 UserScripts loaded from new Base64 format");
      return text;
    } catch (error) {
      const problem = `error decoding Base64 userscripts. Error: ${errorText(error)}`;
      logErrorToCrashlytics(`UserScriptsProvider: ${problem}`, error);
      logToUser(`Kuvo ${problem}`);
      return null;
    }
  },

  write: (text: string) => prefs.setUserScriptsList(encodedMark + toBase64(new TextEncoder().encode(text))),

  async readBackup(): Promise<string | null> {
    try {
      const bytes = await platform().files.read("documents", backupName);
      return bytes && utf8(bytes);
    } catch (error) {
      note(`📜❌ Error reading backup file: ${errorText(error)}`);
      logErrorToCrashlytics(`Kuvo error reading backup file. Error: ${errorText(error)}`, error);
      return null;
    }
  },

  /** Never fails. */
  async writeBackup(text: string) {
    try {
      await platform().files.write("documents", backupName, text);
    } catch (error) {
      note(`📜❌ Error writing backup file: ${errorText(error)}`);
      logErrorToCrashlytics(`UserScriptsProvider: Kuvo error writing backup file. Error: ${errorText(error)}`, error);
    }
  },
};
