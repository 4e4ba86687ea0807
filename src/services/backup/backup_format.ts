import { defaultRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import type { SettingValue } from "../../platform/stores.ts";
import { decodeBase64Text, toBase64 } from "../../utils/base64.ts";
import {
  JsonObject,
  type JsonValue,
  RealNumber,
  readJson,
  readJsonObject,
  toPlainValue,
  writeJson,
} from "../../utils/exact_json.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { decodeUserScriptList, encodeUserScriptList, isUserScriptListEncoded } from "../encoded_scripts.ts";
import { defaultAccountSettings, defaultSettings, type SettingKey } from "../prefs_table.ts";

/**
 * Private: all settings, encrypted with a key that the user chooses. Shareable: plain text without the user's notes and
 * without anything that identifies the user.
 */
export type BackupExportMode = "private" | "shareable";

export interface BackupInspection {
  /** Whether the file is encrypted. */
  isProtected: boolean;
  mode: BackupExportMode;
}

/** Longer keys don't fit into the input field of the import dialog. */
export const maxEncryptionKeyLength = 20;
/**
 * Maximum size of a backup file: ten times what a user with thousands of targets needs. Larger files could break the
 * connection to the host.
 */
export const maxBackupBytes = 30_000_000;
/**
 * Maximum size of a setting that this version doesn't know. Larger ones are skipped, because they would slow down every
 * start.
 */
const maxUnknownSettingBytes = 1_000_000;

const currentBackupVersion = "kuvo-2";
const metadataKeys = ["_backup_version", "_backup_timestamp", "_backup_protection", "_backup_scope"];
const userScriptsKey = "kuvo_userScriptsList";
/** When the user last saved a backup. */
const backupTimeKey = "kuvo_autoBackupLastLocalCreated";

/**
 * Settings that identify the user, including all `defaultAccountSettings`. Shareable files leave them out, and
 * importing such a file never changes them. Some of the keys were only used by older versions.
 */
export const personalSettingKeys: ReadonlySet<string> = new Set([
  ...Object.keys(defaultAccountSettings),
  "kuvo_alternativeFFScouterKeyEnabled",
  "kuvo_alternativeKeysPlayer",
  "kuvo_alternativeOvikKeyEnabled",
  "kuvo_alternativeZSCKey",
  "kuvo_alternativeZSCKeyEnabled",
  "kuvo_alternativeZendraStatsKeyEnabled",
  "kuvo_gameSiteOfTabs",
  "kuvo_iosLiveActivityRacingPushToken",
  "kuvo_iosLiveActivityTravelPushToken",
  "kuvo_nativeLoginKeychainMigrated",
  "kuvo_newToCloud",
  "kuvo_ovikStatsEnabledStatus",
  "kuvo_ownDetails",
  "kuvo_tryAutomaticLogins",
  "kuvo_userScriptsGlobalDisableState",
  "kuvo_vaultShareCurrent",
  "kuvo_vaultSharePlayer",
  "kuvo_webViewLastActiveTab",
  "kuvo_webViewMainTab",
  "kuvo_webViewSessionCookie",
  "kuvo_webViewTabs",
  "pfa_lastKnownCompany",
  "pfa_lastKnownFaction",
]);

/**
 * Settings that files contain but a restore skips. Restoring another build number would look like an app update, and a
 * restore changes neither the theme of the game's website nor whether this device's cloud user has their alerts. A
 * series of attacks was only meant for the day of the backup, and a reply that waited then may have been sent since.
 */
const neverRestoredSettingKeys = [
  "kuvo_appVersion",
  "kuvo_websiteTheme",
  "kuvo_alertsToRecover",
  "kuvo_attackSeries",
  "kuvo_chatReplies",
];

/**
 * Settings that a backup only contains if they are stored, not with their default values. Without a list of
 * userscripts, the app installs its examples, and without a theme, the device's theme applies. The others must not sign
 * the user out or make the app forget their last backup.
 */
const settingKeysWithoutDefaultInBackup = new Set<string>([
  userScriptsKey,
  "kuvo_theme",
  "kuvo_ownDetails",
  "kuvo_alternativeKeysPlayer",
  backupTimeKey,
  "kuvo_autoBackupLastReminderShown",
] satisfies SettingKey[]);

// Removing private data from userscripts

/**
 * Removes the API keys from the stored list of userscripts and keeps its encoding. `disableScripts` also disables all
 * scripts, until the user has reviewed them. Returns null if the list is unreadable.
 */
export function sanitizeUserScripts(text: string, disableScripts: boolean): string | null {
  const isEncoded = isUserScriptListEncoded(text);
  try {
    const scriptList = readJson(isEncoded ? decodeUserScriptList(text) : text);
    if (!Array.isArray(scriptList)) return null;
    for (const script of scriptList) {
      if (!(script instanceof JsonObject)) return null;
      script.set("customApiKey", "");
      if (disableScripts) script.set("enabled", false);
    }
    const sanitizedText = writeJson(scriptList);
    return isEncoded ? encodeUserScriptList(sanitizedText) : sanitizedText;
  } catch {
    return null;
  }
}

/** Removes the API keys from the userscripts in `storedSettings`. Deletes an unreadable list of scripts. */
function removeScriptApiKeysFromSettings<V>(storedSettings: Map<string, V>, disableScripts: boolean) {
  const storedScripts = storedSettings.get(userScriptsKey);
  if (storedScripts === undefined || storedScripts === "") return;
  const sanitizedScripts =
    typeof storedScripts === "string" ? sanitizeUserScripts(storedScripts, disableScripts) : null;
  if (sanitizedScripts === null) storedSettings.delete(userScriptsKey);
  else storedSettings.set(userScriptsKey, sanitizedScripts as V);
}

/** Returns how many userscripts run as soon as the backup is restored. */
export function countScriptsRunningAfterRestore({ settingsToRestore: restoredSettings }: BackupContent): number {
  if (restoredSettings.get("kuvo_userScriptsEnabled") === false) return 0;
  const scripts = parseStoredList(restoredSettings.get(userScriptsKey));
  return scripts.filter((script) => script instanceof JsonObject && script.get("enabled") !== false).length;
}

// Naming the lists in a backup

/** The lists that a backup's description names, and what their entries are called. */
const describedLists: readonly (readonly [key: SettingKey, entryName: string])[] = [
  ["kuvo_targetsList", "target"],
  ["kuvo_friendsList", "friend"],
  ["kuvo_stakeouts", "stakeout"],
  ["kuvo_warFactions", "war faction"],
  ["kuvo_playerNotes", "note"],
  ["kuvo_activeShortcutsList", "shortcut"],
  [userScriptsKey, "user script"],
];

/** Returns the entries of a stored list. Empty if the list is missing or unreadable. */
function parseStoredList(storedList: unknown): readonly unknown[] {
  if (Array.isArray(storedList)) return storedList;
  if (typeof storedList !== "string" || storedList === "") return [];
  try {
    const entries = readJson(isUserScriptListEncoded(storedList) ? decodeUserScriptList(storedList) : storedList);
    return Array.isArray(entries) ? entries : [];
  } catch {
    return [];
  }
}

/**
 * Returns what a backup with these settings contains, such as "settings, 2 targets and 0 friends". Also names empty
 * lists, because a restore replaces the user's list by them.
 */
export function describeBackupContents(backedUpSettings: ReadonlyMap<string, unknown>): string {
  const lists = describedLists
    .filter(([key]) => backedUpSettings.has(key))
    .map(([key, entryName]) => formatCountWithUnit(parseStoredList(backedUpSettings.get(key)).length, entryName))
    // Keeps each number and its unit on one line.
    .map((text) => text.replaceAll(" ", "\u00a0"));
  return new Intl.ListFormat("en-GB").format(["settings", ...lists]);
}

// Removing the user's fight results and notes from shared lists of players

/** Fields of a target that show how the user's fights against it went, and the value that replaces each of them. */
const fightResultResetValues: readonly (readonly [string, JsonValue])[] = [
  ["respectGain", new RealNumber(defaultRespectAndLatestResult.respectGain)],
  ["fairFight", new RealNumber(defaultRespectAndLatestResult.fairFight)],
  ["userWonOrDefended", defaultRespectAndLatestResult.userWonOrDefended],
];
/** Fields of a war opponent that hold the user's own numbers, which the app compares with the opponent's. */
const opponentFieldsWithUserStats = ["myXanax", "myRefill", "myEnhancement", "myCans"];

function clearUserResultsInPlayer(player: JsonValue) {
  if (!(player instanceof JsonObject)) return;
  for (const [name, value] of fightResultResetValues) player.set(name, value);
  if (!player.hasValue("statsComparisonSuccess")) return;
  player.set("statsComparisonSuccess", false);
  for (const name of opponentFieldsWithUserStats) player.set(name, 0);
}

/** The fields in which players' records hold copies of the user's notes. */
const noteFields = ["personalNote", "personalNotes", "personalNoteColor", "noteBackup", "colorBackup"];

function clearNoteInPlayer(player: JsonValue) {
  if (!(player instanceof JsonObject)) return;
  for (const name of noteFields) if (player.hasValue(name)) player.set(name, "");
}

/** Changes all players in a stored list, whose entries are players, or factions with members. */
function changePlayersInList<V>(
  storedSettings: Map<string, V>,
  key: SettingKey,
  changePlayer: (player: JsonValue) => void,
) {
  const storedRecords = storedSettings.get(key);
  if (!Array.isArray(storedRecords)) return;
  const changedRecords = storedRecords.map((text) => {
    try {
      const record = readJsonObject(text);
      const players =
        key === "kuvo_warFactions" ? record.object("members", new JsonObject()).entries.values() : [record];
      for (const player of players) changePlayer(player);
      return writeJson(record);
    } catch {
      // Keeps unreadable entries unchanged. The code that loads the list handles them.
      return text;
    }
  });
  storedSettings.set(key, changedRecords as V);
}

/** Removes the user's own results from the lists of targets and war opponents. */
function clearUserResultsInPlayerLists<V>(storedSettings: Map<string, V>) {
  for (const key of ["kuvo_targetsList", "kuvo_warFactions"] as const)
    changePlayersInList(storedSettings, key, clearUserResultsInPlayer);
}

/**
 * Removes the user's notes on players, which are private. A restore then leaves the notes of whoever receives the file
 * unchanged.
 */
function removeNotes<V>(storedSettings: Map<string, V>) {
  storedSettings.delete("kuvo_playerNotes");
  storedSettings.delete("kuvo_playerNotesMigrationCompleted");
  for (const key of ["kuvo_targetsList", "kuvo_friendsList", "kuvo_stakeouts", "kuvo_warFactions"] as const)
    changePlayersInList(storedSettings, key, clearNoteInPlayer);
}

// Writing a backup file

/**
 * Returns a function that encrypts or decrypts bytes in place: XOR is its own inverse. Each call continues where the
 * last one ended.
 */
function createXorCipher(key: string) {
  const keyBytes = new TextEncoder().encode(key);
  let position = 0;
  return (bytes: Uint8Array) => {
    for (let at = 0; at < bytes.length; at++) bytes[at]! ^= keyBytes[position++ % keyBytes.length]!;
  };
}

/** Returns the settings that a backup of this kind contains. */
export function selectSettingsForBackup(
  storedSettings: ReadonlyMap<string, unknown>,
  mode: BackupExportMode,
): Map<string, SettingValue> {
  const backupEntries = new Map(storedSettings as ReadonlyMap<string, SettingValue>);
  if (mode === "private") {
    // Adds missing settings with their default values, so that a restore also resets settings that were changed later.
    for (const [key, defaultValue] of Object.entries(defaultSettings)) {
      if (!backupEntries.has(key) && !settingKeysWithoutDefaultInBackup.has(key))
        backupEntries.set(key, defaultValue as SettingValue);
    }
  } else {
    for (const one of personalSettingKeys) backupEntries.delete(one);
    removeScriptApiKeysFromSettings(backupEntries, false);
    clearUserResultsInPlayerLists(backupEntries);
    removeNotes(backupEntries);
  }
  return backupEntries;
}

/** Returns the content of a backup file. */
export function createBackupText(
  storedSettings: ReadonlyMap<string, unknown>,
  key: string,
  mode: BackupExportMode,
  now: number,
): string {
  const backupEntries = selectSettingsForBackup(storedSettings, mode);
  backupEntries.set("_backup_version", currentBackupVersion);
  backupEntries.set("_backup_timestamp", now);
  backupEntries.set("_backup_protection", mode === "shareable" ? "none" : "xor");
  backupEntries.set("_backup_scope", mode);
  const backupText = writeJson(backupEntries);
  if (mode === "shareable") return backupText;
  if (key.trim() === "") throw new Error("An encryption key is required for private backups");
  const backupBytes = new TextEncoder().encode(backupText);
  createXorCipher(key.trim())(backupBytes);
  return toBase64(backupBytes);
}

// Reading a backup file

function parsePlainBackup(text: string): JsonObject | null {
  try {
    return readJsonObject(text);
  } catch {
    return null;
  }
}

const getBackupMode = (unencryptedBackup: JsonObject | null): BackupExportMode =>
  unencryptedBackup?.get("_backup_scope") === "shareable" ? "shareable" : "private";

export function inspectBackup(text: string): BackupInspection {
  const document = parsePlainBackup(text);
  return {
    isProtected: document?.get("_backup_protection") !== "none",
    mode: getBackupMode(document),
  };
}

function decryptAndParseBackup(text: string, key: string): JsonObject {
  if (key.trim() === "") throw new Error("Missing decryption key");
  return readJsonObject(decodeBase64Text(text, createXorCipher(key.trim())));
}

/**
 * Converts a JSON value to a setting. Returns undefined if its type doesn't match the known setting or can't be stored.
 */
function getValueIfTypeMatches(key: string, value: JsonValue): SettingValue | undefined {
  const plainValue = toPlainValue(value);
  const isTextList = Array.isArray(plainValue) && plainValue.every((text) => typeof text === "string");
  const typeName = typeof plainValue === "bigint" ? "number" : typeof plainValue;
  if (!isTextList && !["boolean", "number", "string"].includes(typeName)) return undefined;
  const isSameType = !Object.hasOwn(defaultSettings, key) || typeof defaultSettings[key as SettingKey] === typeName;
  return isSameType ? (plainValue as SettingValue) : undefined;
}

/** Whether the settings contain a known setting with another value than its default. */
export const hasNonDefaultValue = (settings: ReadonlyMap<string, SettingValue>, key: string): boolean =>
  settings.has(key) &&
  Object.hasOwn(defaultSettings, key) &&
  String(settings.get(key)) !== String(defaultSettings[key as SettingKey]);

const isOversizedUnknownSetting = (key: string, value: JsonValue) =>
  !Object.hasOwn(defaultSettings, key) && new TextEncoder().encode(writeJson(value)).length > maxUnknownSettingBytes;

export interface BackupContent {
  /** The settings that a restore writes. */
  settingsToRestore: Map<string, SettingValue>;
  /** Number of entries in the file, including those that aren't restored. */
  entryCount: number;
  /** Number of entries that aren't restored because they are unknown to this version and too long. */
  oversizedEntryCount: number;
  /** Whether the file isn't encrypted, so that anybody may have made it. */
  isUnencrypted: boolean;
  mode: BackupExportMode;
  /** Whether the file contains personal data that aren't restored, because it isn't encrypted. */
  hasUnrestoredPersonalData: boolean;
}

/** Reads a backup file. Throws if the key is wrong or the file isn't a backup. */
export function readBackup(text: string, key: string): BackupContent {
  const unencryptedBackup = parsePlainBackup(text);
  const isUnencrypted = unencryptedBackup !== null;
  const { entries } = unencryptedBackup ?? decryptAndParseBackup(text, key);
  const restoredSettings = new Map<string, SettingValue>();
  let skippedCount = 0;
  for (const [name, value] of entries) {
    const settingValue = getValueIfTypeMatches(name, value);
    if (settingValue !== undefined && isOversizedUnknownSetting(name, value)) skippedCount++;
    else if (settingValue !== undefined) restoredSettings.set(name, settingValue);
  }
  // The file itself is newer than the backup whose time it contains.
  const savedAt = restoredSettings.get("_backup_timestamp");
  if (!isUnencrypted && typeof savedAt === "number") restoredSettings.set(backupTimeKey, savedAt);
  for (const name of [...metadataKeys, ...neverRestoredSettingKeys]) restoredSettings.delete(name);
  const hasUnrestoredPersonalData =
    isUnencrypted && [...personalSettingKeys].some((name) => hasNonDefaultValue(restoredSettings, name));
  if (isUnencrypted) {
    for (const name of personalSettingKeys) restoredSettings.delete(name);
    removeScriptApiKeysFromSettings(restoredSettings, true);
    clearUserResultsInPlayerLists(restoredSettings);
  }
  const mode = getBackupMode(unencryptedBackup);
  // Older versions saved the notes in shareable files too.
  if (mode === "shareable") removeNotes(restoredSettings);
  return {
    settingsToRestore: restoredSettings,
    entryCount: entries.size,
    oversizedEntryCount: skippedCount,
    isUnencrypted,
    mode,
    hasUnrestoredPersonalData,
  };
}

/** Whether the backup would replace the user's userscripts by those of another player. */
export const hasUntrustedScripts = ({ isUnencrypted, settingsToRestore: restoredSettings }: BackupContent) =>
  isUnencrypted && restoredSettings.has(userScriptsKey);

/** Whether the text looks like a backup file. An encrypted file can't be checked further without its key. */
export function looksLikeBackupText(text: string): boolean {
  if (parsePlainBackup(text)) return true;
  try {
    return atob(text).length > 0;
  } catch {
    return false;
  }
}

/** Whether the file contains any setting of this app. Other programs write similar files. */
export const hasKnownSettings = ({ settingsToRestore: restoredSettings }: BackupContent) =>
  [...restoredSettings.keys()].some((key) => Object.hasOwn(defaultSettings, key));

/** Returns a file name such as "kuvo_settings_private_20260314_090507.kuvo". */
export function getBackupFileName(mode: BackupExportMode, at: Date): string {
  const pad = (part: number) => String(part).padStart(2, "0");
  const day = `${at.getFullYear()}${pad(at.getMonth() + 1)}${pad(at.getDate())}`;
  return `kuvo_settings_${mode}_${day}_${pad(at.getHours())}${pad(at.getMinutes())}${pad(at.getSeconds())}.kuvo`;
}
