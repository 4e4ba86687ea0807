import { ownProfileBasicFromJson } from "../../models/profile/own_profile_basic.ts";
import type { SettingsStore, SettingValue } from "../../platform/stores.ts";
import { JsonObject, type JsonValue, readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { loadLegacyNotes } from "../legacy_notes.ts";
import { defaultSettings, type SettingKey } from "../prefs_table.ts";
import { hasNonDefaultValue, personalSettingKeys } from "./backup_format.ts";

/** The settings of a backup that a restore is about to store. */
type RestoredSettings = Map<string, SettingValue>;

/** Says which player's data are stored; 0 if unknown. */
export const playerIdSettingKey = "kuvo_alternativeKeysPlayer" satisfies SettingKey;

/** When the user last saved a backup, and was last reminded of it. */
const backupTimeSettingKeys: readonly SettingKey[] = [
  "kuvo_autoBackupLastLocalCreated",
  "kuvo_autoBackupLastReminderShown",
];

/**
 * Changes the settings of a backup so that they fit together on this device, also if an old version has saved them.
 * Repeating this after an interrupted restore gives the same result.
 */
export async function adaptSettingsToDevice(restored: RestoredSettings, database: SettingsStore) {
  completePlayer(restored);
  addMissingCompanions(restored);
  completeAlerts(restored);
  resetTabUseTimes(restored);
  await addNotesFromLists(restored, database);
  for (const key of backupTimeSettingKeys) {
    const deviceTime = await database.get(key);
    // Keeps the later time, because "Backup Reminder" would otherwise ignore newer backups.
    if (typeof deviceTime === "number" && deviceTime > Number(restored.get(key))) restored.delete(key);
  }
}

/** Adds defaults for personal settings that the backup lacks, which would otherwise stay those of another player. */
export function resetMissingPersonalSettings(restored: RestoredSettings) {
  for (const key of personalSettingKeys) {
    if (!restored.has(key) && Object.hasOwn(defaultSettings, key))
      restored.set(key, defaultSettings[key as SettingKey] as SettingValue);
  }
}

/** Adds the player to whom the settings belong. */
function completePlayer(restored: RestoredSettings) {
  const playerId = restored.get(playerIdSettingKey) || getPlayerIdInProfile(restored.get("kuvo_ownDetails"));
  if (playerId) restored.set(playerIdSettingKey, playerId);
  else {
    // Nobody was signed in when the backup was saved, so its defaults must not replace the data of this device's
    // player.
    for (const key of personalSettingKeys) if (!hasNonDefaultValue(restored, key)) restored.delete(key);
  }
  // Keeps the player signed in if their backup was saved while they were signed out.
  if (restored.get("kuvo_ownDetails") === "") restored.delete("kuvo_ownDetails");
}

function getPlayerIdInProfile(profileText: SettingValue | undefined): number {
  try {
    return ownProfileBasicFromJson(String(profileText)).playerId ?? 0;
  } catch {
    return 0;
  }
}

/** Adds missing settings that say something about restored ones. This device's values would be wrong for those. */
function addMissingCompanions(restored: RestoredSettings) {
  const addCompanion = (key: SettingKey, companionKey: SettingKey, value: SettingValue) => {
    if (restored.has(key) && !restored.has(companionKey)) restored.set(companionKey, value);
  };
  addCompanion("kuvo_vaultShareCurrent", "kuvo_vaultSharePlayer", restored.get(playerIdSettingKey) ?? 0);
  // The player of the backup may have alerts. New players aren't told if these can't be recovered.
  addCompanion("kuvo_ownDetails", "kuvo_newToCloud", false);
  // This device's list of scripts to switch on again would otherwise apply to the backup's scripts of the same name.
  addCompanion("kuvo_userScriptsList", "kuvo_userScriptsGlobalDisableState", "");
  addCompanion("kuvo_webViewMainTab", "kuvo_gameSiteOfTabs", "");
  // Until the user chooses a price site, the older switch applies.
  addCompanion("kuvo_zendraExchangeActive", "kuvo_tradePriceProvider", "");
  const splitScreenSide = restored.get("kuvo_splitScreenWebview") ?? "off";
  if (splitScreenSide !== "off") addCompanion("kuvo_splitScreenWebview", "kuvo_splitScreenSide", splitScreenSide);
  // Lets the app fetch the calendar again, because the player's own start time belongs to it.
  if (restored.has("kuvo_zendraCalendarLastUpdate") && !restored.has("kuvo_zendraCalendarOwnStart"))
    restored.set("kuvo_zendraCalendarLastUpdate", 0);
}

/**
 * Completes the copy of the user's alerts that an old version has saved, and lets the client recover the alerts from it.
 * Old versions didn't store whose copy it is, and stored the watched foreign stocks separately.
 */
function completeAlerts(restored: RestoredSettings) {
  try {
    const alerts = readJsonObject(String(restored.get("_local_user_model_snapshot")));
    if (alerts.hasValue("playerId")) return;
    const profile = readJsonObject(String(restored.get("kuvo_ownDetails")));
    // Skips another player's copy, which old versions kept until they could replace it.
    const name = profile.text("name");
    if (alerts.text("name", name) !== name) return;
    alerts.set("playerId", profile.int("player_id"));
    alerts.set("restockActiveAlerts", readJson(String(restored.get("kuvo_activeRestocks") ?? "{}")));
    restored.set("_local_user_model_snapshot", writeJson(alerts));
    restored.set("kuvo_alertsToRecover", true);
  } catch {
    // Keeps a missing or unreadable copy as it is. The client ignores it.
  }
}

/**
 * Removes the times at which tabs were last used. The browser then counts them as used when it first opens, and doesn't
 * remove them at once as unused.
 */
function resetTabUseTimes(restored: RestoredSettings) {
  try {
    const savedTabs = readJsonObject(String(restored.get("kuvo_webViewTabs")));
    for (const tab of savedTabs.list("tabsSave")) if (tab instanceof JsonObject) tab.set("lastUsedTime", 0);
    restored.set("kuvo_webViewTabs", writeJson(savedTabs));
  } catch {
    // Keeps missing and unreadable tabs as they are. The browser handles them.
  }
}

/**
 * Adds the notes of a backup from before notes had a setting of their own. They replace this device's notes on the same
 * players; all others stay.
 */
async function addNotesFromLists(restored: RestoredSettings, database: SettingsStore) {
  if (restored.get("kuvo_playerNotesMigrationCompleted") === true || restored.get("kuvo_playerNotes")) return;
  const legacyNotes = await loadLegacyNotes(async (key) => (restored.get(key) ?? []) as string[]);
  if (legacyNotes.length === 0) return;
  // Of several notes on a player, the app loads the last one.
  const notes = [...parseList(await database.get("kuvo_playerNotes")), ...legacyNotes];
  restored.set("kuvo_playerNotes", writeJson(notes));
  restored.set("kuvo_playerNotesMigrationCompleted", true);
}

function parseList(text: unknown): JsonValue[] {
  try {
    const list = readJson(String(text));
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
