import { noFights } from "../../models/chaining/fights.ts";
import type { SettingValue } from "../../platform/stores.ts";
import { fromBase64, toBase64 } from "../../utils/base64.ts";
import {
  JsonObject,
  type JsonValue,
  Real,
  readJson,
  readJsonObject,
  toPlain,
  writeJson,
} from "../../utils/exact_json.ts";
import { fromUtf8 } from "../../utils/utf8.ts";
import { decodeScripts, encodeScripts, isEncoded } from "../encoded_scripts.ts";
import { ofThePlayer, type SettingKey, settings } from "../prefs_table.ts";

/** Private: all settings, behind a key of the player's. Shareable: a plain text that tells nobody who made it. */
export type BackupExportMode = "private" | "shareable";

export interface BackupInspection {
  isProtected: boolean;
  mode: BackupExportMode;
}

/** Longer ones can't be entered where a file is opened. */
export const mostKeyLetters = 20;
/** Ten times what a player with thousands of targets has; much more would break the line to the host. */
export const mostFileBytes = 30_000_000;
/** What another version stored comes in, too, unless it is longer: each start would read it for nothing. */
const mostUnknownBytes = 1_000_000;

const currentVersion = "kuvo-2";
const metadata = ["_backup_version", "_backup_timestamp", "_backup_protection", "_backup_scope"];
const scripts = "kuvo_userScriptsList";

/**
 * What belongs to the player alone, beside all that is `ofThePlayer`: a shareable file has none of it, and a file from
 * elsewhere can't put anything in its place. Some of these keys only older versions stored.
 */
const personal = new Set([
  ...Object.keys(ofThePlayer),
  "kuvo_alternativeFFScouterKeyEnabled",
  "kuvo_alternativeKeysPlayer",
  "kuvo_alternativeOvikKeyEnabled",
  "kuvo_alternativeZSCKey",
  "kuvo_alternativeZSCKeyEnabled",
  "kuvo_alternativeZendraStatsKeyEnabled",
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

/** They tell of this installation, whoever's settings it has: another build number would pass for an update. */
const ofTheInstallation = ["kuvo_appVersion"];

// Scripts

/**
 * The stored list of scripts without their game keys, in the form that it had; "off": none of them runs before the player
 * has switched it on. Null: it can't be read, so nobody knows what it holds.
 */
export function sanitizeUserScripts(text: string, off?: "off"): string | null {
  const wasEncoded = isEncoded(text);
  try {
    const list = readJson(wasEncoded ? decodeScripts(text) : text);
    if (!Array.isArray(list)) return null;
    for (const script of list) {
      if (!(script instanceof JsonObject)) return null;
      script.set("customApiKey", "");
      if (off) script.set("enabled", false);
    }
    const clean = writeJson(list);
    return wasEncoded ? encodeScripts(clean) : clean;
  } catch {
    return null;
  }
}

function replaceScripts<V>(all: Map<string, V>, off?: "off") {
  const list = all.get(scripts);
  if (list === undefined || list === "") return;
  const clean = typeof list === "string" ? sanitizeUserScripts(list, off) : null;
  if (clean === null) all.delete(scripts);
  else all.set(scripts, clean as V);
}

/** So many scripts run as soon as the file is restored. */
export function startedScripts({ settings: taken }: BackupContent): number {
  const list = taken.get(scripts);
  if (typeof list !== "string" || list === "" || taken.get("kuvo_userScriptsEnabled") === false) return 0;
  try {
    const all = readJson(isEncoded(list) ? decodeScripts(list) : list);
    return (all as JsonObject[]).filter((script) => script.get("enabled") !== false).length;
  } catch {
    return 0;
  }
}

// Fights

/** How the maker's own fights went, and how they compare. */
const ofTheMaker: readonly (readonly [string, JsonValue])[] = [
  ["respectGain", new Real(noFights.respectGain)],
  ["fairFight", new Real(noFights.fairFight)],
  ["userWonOrDefended", noFights.userWonOrDefended],
];
const comparedWithMaker = ["myXanax", "myRefill", "myEnhancement", "myCans"];

function forgetFights(player: JsonValue) {
  if (!(player instanceof JsonObject)) return;
  for (const [name, value] of ofTheMaker) player.set(name, value);
  if (!player.has("statsComparisonSuccess")) return;
  player.set("statsComparisonSuccess", false);
  for (const name of comparedWithMaker) player.set(name, 0);
}

/** The lists of opponents say nothing about whoever made the file. */
function replaceOpponents<V>(all: Map<string, V>) {
  const change = (key: SettingKey, playersIn: (record: JsonObject) => Iterable<JsonValue>) => {
    const list = all.get(key);
    if (!Array.isArray(list)) return;
    const clean = list.map((text) => {
      try {
        const record = readJsonObject(text);
        for (const player of playersIn(record)) forgetFights(player);
        return writeJson(record);
      } catch {
        // The list's own reader puts it aside.
        return text;
      }
    });
    all.set(key, clean as V);
  };
  change("kuvo_targetsList", (target) => [target]);
  change("kuvo_warFactions", (faction) => faction.object("members", new JsonObject()).entries.values());
}

// Writing

/** Also reads: the same bytes give back what they were. */
function xor(bytes: Uint8Array, key: string): Uint8Array {
  const keyBytes = new TextEncoder().encode(key);
  return bytes.map((byte, place) => byte ^ keyBytes[place % keyBytes.length]!);
}

/** The file's whole content. */
export function writeBackup(
  stored: ReadonlyMap<string, unknown>,
  key: string,
  mode: BackupExportMode,
  now: number,
): string {
  const all = new Map(stored as ReadonlyMap<string, SettingValue>);
  if (mode === "private") {
    // What the player never changed comes back, too, if they have changed it since.
    for (const [key, start] of Object.entries(settings)) {
      // Without a list there are only the examples, which a start brings by itself; without a theme the device has its say.
      if (!all.has(key) && key !== scripts && key !== "kuvo_theme") all.set(key, start as SettingValue);
    }
  } else {
    for (const one of personal) all.delete(one);
    replaceScripts(all);
    replaceOpponents(all);
  }
  all.set("_backup_version", currentVersion);
  all.set("_backup_timestamp", now);
  all.set("_backup_protection", mode === "shareable" ? "none" : "xor");
  all.set("_backup_scope", mode);
  const text = writeJson(all);
  if (mode === "shareable") return text;
  if (key.trim() === "") throw new Error("An encryption key is required for private backups");
  return toBase64(xor(new TextEncoder().encode(text), key.trim()));
}

// Reading

function plainDocument(text: string): JsonObject | null {
  try {
    return readJsonObject(text);
  } catch {
    return null;
  }
}

export function inspectBackup(text: string): BackupInspection {
  const document = plainDocument(text);
  return {
    isProtected: document?.get("_backup_protection") !== "none",
    mode: document?.get("_backup_scope") === "shareable" ? "shareable" : "private",
  };
}

function protectedDocument(text: string, key: string): JsonObject {
  if (key.trim() === "") throw new Error("Missing decryption key");
  return readJsonObject(fromUtf8(xor(fromBase64(text), key.trim())));
}

/** A known setting keeps its kind; one that the app doesn't know has any that can be stored. */
function settingOf(key: string, value: JsonValue): SettingValue | undefined {
  const plain = toPlain(value);
  const isTexts = Array.isArray(plain) && plain.every((text) => typeof text === "string");
  const kind = typeof plain === "bigint" ? "number" : typeof plain;
  if (!isTexts && !["boolean", "number", "string"].includes(kind)) return undefined;
  const fits = !Object.hasOwn(settings, key) || typeof settings[key as SettingKey] === kind;
  return fits ? (plain as SettingValue) : undefined;
}

const isTooLong = (key: string, value: JsonValue) =>
  !Object.hasOwn(settings, key) && new TextEncoder().encode(writeJson(value)).length > mostUnknownBytes;

export interface BackupContent {
  /** What a restore puts into the settings. */
  settings: Map<string, SettingValue>;
  /** So many entries the file has, whatever is taken of them. */
  count: number;
  /** So many of them are unknown here and too long to be taken. */
  tooLong: number;
  /** Nobody needed a key for it: it may come from anybody, whatever it says of itself. */
  isFromElsewhere: boolean;
}

/** What this device takes of a file. Throws for a wrong key and for what is no backup. */
export function readBackup(text: string, key: string): BackupContent {
  const plain = plainDocument(text);
  const isFromElsewhere = plain !== null;
  const { entries } = plain ?? protectedDocument(text, key);
  const taken = new Map<string, SettingValue>();
  let tooLong = 0;
  for (const [name, value] of entries) {
    const setting = settingOf(name, value);
    if (setting !== undefined && isTooLong(name, value)) tooLong++;
    else if (setting !== undefined) taken.set(name, setting);
  }
  for (const name of [...metadata, ...ofTheInstallation]) taken.delete(name);
  if (isFromElsewhere) {
    for (const name of personal) taken.delete(name);
    replaceScripts(taken, "off");
    replaceOpponents(taken);
    // Which of the player's own scripts were on says nothing of these, even where the names are the same.
    if (taken.has(scripts)) taken.set("kuvo_userScriptsGlobalDisableState", "");
  }
  return { settings: taken, count: entries.size, tooLong, isFromElsewhere };
}

/** They take the place of the player's own, switched off. */
export const hasOthersScripts = ({ isFromElsewhere, settings: taken }: BackupContent) =>
  isFromElsewhere && taken.has(scripts);

/** Whether it has the form of a backup: without the key nobody can tell more. */
export function mayBeBackup(text: string): boolean {
  if (plainDocument(text)) return true;
  try {
    return fromBase64(text).length > 0;
  } catch {
    return false;
  }
}

/** Whether the app knows anything of what is in there: other programs write such files, too. */
export const hasKnownSettings = ({ settings: taken }: BackupContent) =>
  [...taken.keys()].some((key) => Object.hasOwn(settings, key));

/** "kuvo_settings_private_20260314_090507.kuvo" */
export function backupName(mode: BackupExportMode, at: Date): string {
  const two = (part: number) => String(part).padStart(2, "0");
  const day = `${at.getFullYear()}${two(at.getMonth() + 1)}${two(at.getDate())}`;
  return `kuvo_settings_${mode}_${day}_${two(at.getHours())}${two(at.getMinutes())}${two(at.getSeconds())}.kuvo`;
}
