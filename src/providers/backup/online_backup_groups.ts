import { the } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { platform } from "../../platform/platform.ts";
import type { SettingKey } from "../../services/prefs_table.ts";
import {
  type JsonObject,
  type JsonWritable,
  listOrUndefined,
  textOrUndefined,
  writeJson,
} from "../../utils/exact_json.ts";
import { createRecordWithCurrentNote } from "../kept_players/players_backup.ts";
import { toJsonTextWithoutApiKeys } from "../userscripts/script_files.ts";

/**
 * The groups of settings that an online backup can contain, with the keys under which the settings are stored. The
 * first key of each group is that of its list.
 */
const storageKeysByGroup = {
  shortcuts: ["kuvo_activeShortcutsList", "kuvo_shortcutMenu", "kuvo_shortcutTile"],
  userscripts: ["kuvo_userScriptsList"],
  targets: ["kuvo_targetsList"],
} as const satisfies Record<string, SettingKey[]>;

/** Name of a group of settings in an online backup. */
export type BackupPrefs = keyof typeof storageKeysByGroup;
export const backupGroups = Object.keys(storageKeysByGroup) as BackupPrefs[];

/** Whether the backup contains any setting of this group. */
export const assessIncoming = (backup: JsonObject, group: BackupPrefs): boolean =>
  storageKeysByGroup[group].some((key) => backup.hasValue(key));
/** Whether the backup contains this group's list, without which it can't be restored. The list may be empty. */
export function canRestoreGroup(backup: JsonObject, group: BackupPrefs): boolean {
  const list = backup.get(storageKeysByGroup[group][0]);
  return group === "userscripts" ? typeof list === "string" : Array.isArray(list);
}

/**
 * Collects the settings of each group for an upload. Throws if a list can't be read, as an empty list would replace the
 * good backup.
 */
const settingsCollectorsByGroup: Record<BackupPrefs, () => Promise<Record<string, JsonWritable>>> = {
  async shortcuts() {
    const stored = new Map(await platform().settings.getAll());
    const shortcuts = stored.get("kuvo_activeShortcutsList") ?? [];
    if (!Array.isArray(shortcuts)) throw new Error("Your shortcuts can't be read");
    const { shortcutTile, shortcutMenu } = the("ShortcutsProvider");
    return {
      kuvo_activeShortcutsList: shortcuts,
      kuvo_shortcutTile: shortcutTile,
      kuvo_shortcutMenu: shortcutMenu,
    };
  },
  async userscripts() {
    const { scriptsLoadedCorrectly, userScriptList } = the("UserScriptsProvider");
    if (!scriptsLoadedCorrectly) throw new Error("Your user scripts can't be read");
    return { kuvo_userScriptsList: toJsonTextWithoutApiKeys(userScriptList) };
  },
  async targets() {
    const stored = new Map(await platform().settings.getAll()).get("kuvo_targetsList") ?? [];
    const targets = the("TargetsProvider");
    await Promise.all([targets.whenLoaded, the("PlayerNotesController").whenLoaded]);
    const areTargetsUnreadable = !Array.isArray(stored) || (stored.length > 0 && targets.targets.length === 0);
    if (areTargetsUnreadable) throw new Error("Your targets can't be read");
    return {
      kuvo_targetsList: targets.targets.map((target) =>
        writeJson(TargetModel.toJson(createRecordWithCurrentNote(target))),
      ),
    };
  },
};

/** Returns how many entries of this group can't be read on this device. They will be missing in the backup. */
export const countUnreadableLocalEntries = (group: BackupPrefs): number =>
  group === "targets" ? the("TargetsProvider").targetList.unreadableCount : 0;

/** Returns the settings of these groups for an upload, without any API keys. */
export async function collectSettings(groups: readonly BackupPrefs[]): Promise<Record<string, JsonWritable>> {
  const settingsByGroup = await Promise.all(
    backupGroups.filter((group) => groups.includes(group)).map((group) => settingsCollectorsByGroup[group]()),
  );
  return Object.assign({}, ...settingsByGroup);
}

const getTextList = (backup: JsonObject, key: string) =>
  (listOrUndefined(backup.get(key)) ?? []).map((one) => textOrUndefined(one) ?? "");

const settingsRestorersByGroup: Record<
  BackupPrefs,
  (backup: JsonObject, overwrites: boolean, isFromOtherPlayer: boolean) => Promise<void>
> = {
  shortcuts: (backup, overwriteShortcuts) =>
    the("ShortcutsProvider").restoreShortcutsFromServerSave({
      overwriteShortcuts,
      shortcutMenu: textOrUndefined(backup.get("kuvo_shortcutMenu")) ?? null,
      shortcutTile: textOrUndefined(backup.get("kuvo_shortcutTile")) ?? null,
      shortcuts: getTextList(backup, "kuvo_activeShortcutsList"),
    }),
  userscripts: (backup, overwrites, isFromOtherPlayer) =>
    the("UserScriptsProvider").restoreScriptsFromServerSave(
      overwrites,
      backup.text("kuvo_userScriptsList"),
      isFromOtherPlayer,
    ),
  targets: (backup, overwrites, isFromOtherPlayer) =>
    the("TargetsProvider").restoreTargetsFromServerSave(
      getTextList(backup, "kuvo_targetsList"),
      overwrites,
      isFromOtherPlayer,
    ),
};

/**
 * Restores groups of settings from a backup. A group in `overwrittenGroups` replaces the current list; others are
 * merged into it. Resolves once everything is stored. Another player's userscripts are added disabled.
 */
export async function restoreSettings(
  backup: JsonObject,
  groups: readonly BackupPrefs[],
  overwrittenGroups: readonly BackupPrefs[],
  isFromOtherPlayer: boolean,
) {
  for (const group of backupGroups) {
    if (groups.includes(group) && canRestoreGroup(backup, group))
      await settingsRestorersByGroup[group](backup, overwrittenGroups.includes(group), isFromOtherPlayer);
  }
}
