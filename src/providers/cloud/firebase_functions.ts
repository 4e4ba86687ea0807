import { platform } from "../../platform/platform.ts";
import { type JsonObject, type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { isNonArrayObject } from "../../utils/is_plain_object.ts";

/**
 * Data about an opponent against whom the user asks their faction for help. All values are strings: "" or "unk" for
 * data that the user left out.
 */
export type AttackAssistRequest = Record<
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

/** Calls one of the cloud's backup functions, which receive and return JSON as text. */
async function callBackupFunction(name: string, requestData: JsonWritable): Promise<JsonObject> {
  const reply = await platform().cloud.callFunction(`prefsBackup-${name}`, writeJson(requestData));
  if (typeof reply !== "string") throw new Error("The cloud's answer is no text");
  return readJsonObject(reply);
}

/** The cloud's callable functions. The methods throw if a call fails, unless their comment says otherwise. */
class _FirebaseFunctions {
  /** Uploads settings as the user's online backup. */
  saveUserPrefs(key: string, prefs: JsonWritable, id: number) {
    return callBackupFunction("saveUserPrefs", { key, id, prefs });
  }
  /** Fetches the user's own online backup, and what they share of it. */
  getUserPrefs(key: string, id: number) {
    return callBackupFunction("getUserPrefs", { key, id });
  }
  deleteUserPrefs(key: string, id: number) {
    return callBackupFunction("deleteUserPrefs", { key, id });
  }
  saveOwnBackupShare(
    key: string,
    ownShareEnabled: boolean,
    ownSharePassword: string,
    ownSharePrefs: string[],
    id: number,
  ) {
    return callBackupFunction("setOwnSharePrefs", { key, id, ownShareEnabled, ownSharePassword, ownSharePrefs });
  }
  /** Fetches the settings that another player shares under this password. */
  getImportShare(shareId: number, sharePassword: string) {
    return callBackupFunction("getImportShare", { shareId, sharePassword });
  }

  /** Looks for an earlier cloud user with this API key. Returns that user's id and document, or null if there is none. */
  async lookupUserByApiKey(apiKey: string, currentUid: string): Promise<Record<string, unknown> | null> {
    const request = { apiKey, currentUid, platform: "android" };
    const reply = await platform().cloud.callFunction("lookupPlayerByApiKey", request);
    return isNonArrayObject(reply) ? reply : null;
  }

  /** Requests a test notification. Returns whether the cloud sends one. */
  async sendAlertsTroubleshootingTest(): Promise<boolean> {
    const accepted = await platform().cloud.callFunction("troubleshooting-sendTroubleshootingAutoNotification", null);
    if (typeof accepted !== "boolean") throw new Error("The cloud's answer is neither yes nor no");
    return accepted;
  }

  /**
   * Asks the user's faction for help with an attack. Returns the number of members who were notified, or -2 if the
   * player's faction wasn't found.
   */
  async sendAttackAssistMessage(attack: AttackAssistRequest): Promise<number> {
    const notifiedCount = await platform().cloud.callFunction("factionAssist-sendAssistMessage", attack);
    if (typeof notifiedCount !== "number" || !Number.isInteger(notifiedCount))
      throw new Error("The cloud's answer is no whole number");
    return notifiedCount;
  }

  /**
   * Does nothing, as the cloud has no function for these tokens. Kept under its given name for the day when the cloud
   * can update notifications that count down.
   */
  async registerLiveActivityActivityToken(_kind: "travel" | "racing", _token: string): Promise<void> {}
}

export const firebaseFunctions = new _FirebaseFunctions();
