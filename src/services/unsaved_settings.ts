import { find } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import type { UnsavedSetting } from "../platform/settings_cache.ts";
import type { SettingValue } from "../platform/stores.ts";
import { type JsonValue, readJsonObject, writeJson } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { showToast } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { entryDescriptions } from "./entry_descriptions.ts";
import { mergeChange, shortenUnchangedEntries } from "./merge_change.ts";
import { prefs } from "./prefs.ts";
import { defaultAccountSettings, type SettingKey } from "./prefs_table.ts";
import { offerTextsToCopy, replacedTextReason, type TextToCopy } from "./texts_to_copy.ts";

const storageKeyPrefix = "kuvo_unsavedSettings ";
/** Returns where this client keeps a setting in the browser's storage. Other tabs have been loaded at another time. */
const getStorageKey = (key: string) => `${storageKeyPrefix}${performance.timeOrigin} ${key}`;

/** A setting that a client has kept, with its values from the oldest to the newest. Null: the setting didn't exist. */
type KeptSetting = [key: string, ...versions: JsonValue[]];

/** Returns which game the host plays, whose player has data of their own. */
export const getGameName = () => (platform().config.usesLocalGame ? "local" : "real");

/**
 * The newest value of each setting that this client has kept. It keeps no value twice: another tab may have sent and
 * removed it, and sending it again would undo later changes.
 */
const keptValues = new Map<string, unknown>();

/**
 * Keeps changed settings in this browser, in place of those that this client has kept before. They may not be stored: the
 * host is offline, or another device has the app. `mergeUnsavedSettings` sends them at the next start.
 */
export function keepUnsavedSettings(settings: readonly UnsavedSetting[]) {
  const unsavedKeys = new Set(settings.map(({ key }) => key));
  for (const key of keptValues.keys()) {
    if (unsavedKeys.has(key)) continue;
    localStorage.removeItem(getStorageKey(key));
    keptValues.delete(key);
  }
  const game = getGameName();
  const player = find("UserController")?.playerId ?? 0;
  for (const { key, formerValues, value } of settings) {
    if (keptValues.has(key) && keptValues.get(key) === value) continue;
    const versions = [...formerValues, value] as (JsonValue | undefined)[];
    const keptVersions = shortenUnchangedEntries(versions, entryDescriptions[key as SettingKey]);
    const keptSetting: KeptSetting = [key, ...keptVersions.map((version) => version ?? null)];
    try {
      localStorage.setItem(getStorageKey(key), writeJson({ game, player, settings: [keptSetting] }));
      keptValues.set(key, value);
    } catch (error) {
      log(`unsaved settings: ${errorText(error)}`);
      showToast({
        text: "Your computer hasn't stored your last change yet, and this browser has no room to keep it. If the app reloads, enter it again.",
        seconds: 10,
        subject: "unsaved settings",
      });
    }
  }
}

/**
 * Stores the changes that earlier clients in this browser have kept, merged with what other devices have changed since.
 * Call it before anything reads the settings.
 */
export async function mergeUnsavedSettings() {
  const storageKeys = Object.keys(localStorage).filter((key) => key.startsWith(storageKeyPrefix));
  if (storageKeys.length === 0) return;
  // Whose data are stored, also while this player is signed out.
  const playerId = await prefs.getLastPlayerId();
  const storedValues = new Map((await platform().settings.getAll()) as [string, JsonValue][]);
  const mergedValues = new Map<string, JsonValue | undefined>(storedValues);
  const replacedTexts: TextToCopy[] = [];
  const mergedStorageKeys: string[] = [];
  for (const storageKey of storageKeys.sort()) {
    const kept = readJsonObject(localStorage.getItem(storageKey)!);
    // Leaves the changes for the other game, with which the host may start again.
    if (kept.text("game") !== getGameName()) continue;
    mergedStorageKeys.push(storageKey);
    for (const [key, ...versions] of kept.get("settings") as KeptSetting[]) {
      // Drops data about a player who has been replaced since.
      if (key in defaultAccountSettings && kept.int("player") !== playerId) continue;
      const formerValues = versions.map((version) => version ?? undefined);
      const value = formerValues.pop();
      const entryDescription = entryDescriptions[key as SettingKey];
      const addReplacedText = (text: string, name: string) =>
        replacedTexts.push({ name, text, reason: replacedTextReason });
      mergedValues.set(key, mergeChange(formerValues, value, mergedValues.get(key), entryDescription, addReplacedText));
    }
  }
  const confirmations = [...mergedValues].map(([key, value]) => {
    if (value === storedValues.get(key)) return undefined;
    return value === undefined ? platform().settings.remove(key) : platform().settings.put(key, value as SettingValue);
  });
  const forgetKeptChanges = () => {
    for (const storageKey of mergedStorageKeys) localStorage.removeItem(storageKey);
  };
  unawaited(Promise.all(confirmations).then(forgetKeptChanges), "unsaved settings");
  offerTextsToCopy(replacedTexts);
}
