import { the } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { platform } from "../../platform/platform.ts";
import { asList, asText, type JsonObject, type Writable, writeJson } from "../../utils/exact_json.ts";
import { withNote } from "../kept_players/players_backup.ts";
import { exportText } from "../userscripts/script_files.ts";

/** What the online copy can hold, each by itself; its list comes first. */
const validKeys = {
  shortcuts: ["kuvo_activeShortcutsList", "kuvo_shortcutMenu", "kuvo_shortcutTile"],
  userscripts: ["kuvo_userScriptsList"],
  targets: ["kuvo_targetsList"],
} as const;

export type BackupPrefs = keyof typeof validKeys;
export const backupGroups = Object.keys(validKeys) as BackupPrefs[];

/** Whether the copy has anything of the group. */
export const assessIncoming = (copy: JsonObject, group: BackupPrefs): boolean =>
  validKeys[group].some((key) => copy.has(key));
/** Whether there is a list to restore. */
export const canRestore = (copy: JsonObject, group: BackupPrefs): boolean => copy.has(validKeys[group][0]);

/** A list that can't be read fails: an empty one would take the place of the good copy. */
const gather: Record<BackupPrefs, () => Promise<Record<string, Writable>>> = {
  async shortcuts() {
    const stored = new Map(await platform().settings.all());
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
    return { kuvo_userScriptsList: exportText(userScriptList) };
  },
  async targets() {
    const stored = new Map(await platform().settings.all()).get("kuvo_targetsList") ?? [];
    const targets = the("TargetsProvider");
    await Promise.all([targets.loaded, the("PlayerNotesController").loaded]);
    const isLost = !Array.isArray(stored) || (stored.length > 0 && targets.targets.length === 0);
    if (isLost) throw new Error("Your targets can't be read");
    return { kuvo_targetsList: targets.targets.map((target) => writeJson(TargetModel.toJson(withNote(target)))) };
  },
};

/** So many entries on this device can't be read: what goes online is without them. */
export const unreadableOf = (group: BackupPrefs): number =>
  group === "targets" ? the("TargetsProvider").list.unreadable : 0;

/** These groups as they go online: no game key is in them. */
export async function gatherGroups(groups: readonly BackupPrefs[]): Promise<Record<string, Writable>> {
  const all = await Promise.all(backupGroups.filter((group) => groups.includes(group)).map((group) => gather[group]()));
  return Object.assign({}, ...all);
}

const textsOf = (copy: JsonObject, key: string) => (asList(copy.get(key)) ?? []).map((one) => asText(one) ?? "");

const restore: Record<BackupPrefs, (copy: JsonObject, overwrites: boolean, isOthers: boolean) => Promise<void>> = {
  shortcuts: (copy, overwriteShortcuts) =>
    the("ShortcutsProvider").restoreShortcutsFromServerSave({
      overwriteShortcuts,
      shortcutMenu: asText(copy.get("kuvo_shortcutMenu")) ?? null,
      shortcutTile: asText(copy.get("kuvo_shortcutTile")) ?? null,
      shortcuts: textsOf(copy, "kuvo_activeShortcutsList"),
    }),
  userscripts: (copy, overwrites, isOthers) =>
    the("UserScriptsProvider").restoreScriptsFromServerSave(overwrites, copy.text("kuvo_userScriptsList"), isOthers),
  targets: (copy, overwrites, isOthers) =>
    the("TargetsProvider").restoreTargetsFromServerSave(textsOf(copy, "kuvo_targetsList"), overwrites, isOthers),
};

/** In place of what is there, or besides it. Resolves when the stores have it. Scripts of another player come in switched off. */
export async function restoreGroups(
  copy: JsonObject,
  groups: readonly BackupPrefs[],
  overwritten: readonly BackupPrefs[],
  isOthers: boolean,
) {
  for (const group of backupGroups) {
    if (groups.includes(group) && canRestore(copy, group))
      await restore[group](copy, overwritten.includes(group), isOthers);
  }
}
