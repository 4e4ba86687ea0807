import { platform } from "../../platform/platform.ts";
import { type JsonObject, readJsonObject, type Writable, writeJson } from "../../utils/exact_json.ts";
import { isMap } from "../../utils/is_map.ts";
import { errorText, log } from "../../utils/log.ts";

/** What a player sends along when asking the faction for help: texts, empty or "unk" for what was not chosen. */
export type AttackAssist = Record<
  | "attackId"
  | "attackName"
  | "attackLevel"
  | "attackLife"
  | "attackAge"
  | "estimatedStats"
  | "xanax"
  | "refills"
  | "drinks"
  | "exactStats"
  | "ffsStats"
  | "fairFight",
  string
>;

/** The backup functions take and give one JSON text. */
async function backupCall(name: string, sent: Writable): Promise<JsonObject> {
  const reply = await platform().cloud.call(`prefsBackup-${name}`, writeJson(sent));
  if (typeof reply !== "string") throw new Error("The cloud's answer is no text");
  return readJsonObject(reply);
}

/** The cloud's callable functions. Unless it says otherwise, a method passes every failure on. */
class _FirebaseFunctions {
  saveUserPrefs(key: string, prefs: Writable, id: number) {
    return backupCall("saveUserPrefs", { key, id, prefs });
  }
  getUserPrefs(key: string, id: number) {
    return backupCall("getUserPrefs", { key, id });
  }
  deleteUserPrefs(key: string, id: number) {
    return backupCall("deleteUserPrefs", { key, id });
  }
  saveOwnBackupShare(
    key: string,
    ownShareEnabled: boolean,
    ownSharePassword: string,
    ownSharePrefs: string[],
    id: number,
  ) {
    return backupCall("setOwnSharePrefs", { key, id, ownShareEnabled, ownSharePassword, ownSharePrefs });
  }
  getImportShare(shareId: number, sharePassword: string) {
    return backupCall("getImportShare", { shareId, sharePassword });
  }

  /** The user whom the cloud knows by that game key, with its document; null: nobody, or any failure. */
  async lookupUserByApiKey(apiKey: string, currentUid: string): Promise<Record<string, unknown> | null> {
    try {
      const sent = { apiKey, currentUid, platform: "android" };
      const reply = await platform().cloud.call("lookupPlayerByApiKey", sent);
      return isMap(reply) ? reply : null;
    } catch (error) {
      log(`Error in lookupUserByApiKey: ${errorText(error)}\n${(error instanceof Error && error.stack) || ""}`);
      return null;
    }
  }

  /** True: a test notification is on its way. */
  async sendAlertsTroubleshootingTest(): Promise<boolean> {
    const accepted = await platform().cloud.call("troubleshooting-sendTroubleshootingAutoNotification", null);
    if (typeof accepted !== "boolean") throw new Error("The cloud's answer is neither yes nor no");
    return accepted;
  }

  /** How many members were told; -2: the player's faction wasn't found. */
  async sendAttackAssistMessage(attack: AttackAssist): Promise<number> {
    const told = await platform().cloud.call("factionAssist-sendAssistMessage", attack);
    if (typeof told !== "number" || !Number.isInteger(told)) throw new Error("The cloud's answer is no whole number");
    return told;
  }

  /** The cloud takes no tokens of live updates yet. */
  async registerLiveActivityActivityToken(_kind: "travel" | "racing", _token: string): Promise<void> {}
}

export const firebaseFunctions = new _FirebaseFunctions();
