import { platform } from "../platform/platform.ts";
import type { SettingValue } from "../platform/stores.ts";
import { errorText, log } from "../utils/log.ts";

const logDatabaseMessage = (text: string) => log(text, "PrefsDB");

/** Reads a setting. Returns the default if the value is missing, has the wrong type or can't be read. */
async function readSetting<T>(
  typeLabel: string,
  key: string,
  defaultValue: T,
  accept: (value: unknown) => value is T,
): Promise<T> {
  try {
    const value = await platform().settings.get(key);
    if (value === undefined || value === null) return defaultValue;
    if (!accept(value)) throw new Error(`holds a ${Array.isArray(value) ? "list" : typeof value}`);
    return value;
  } catch (error) {
    logDatabaseMessage(`Error getting ${typeLabel} for key "${key}": ${errorText(error)}`);
    return defaultValue;
  }
}

async function writeSetting(typeLabel: string, key: string, value: SettingValue) {
  try {
    await platform().settings.put(key, value);
  } catch (error) {
    logDatabaseMessage(`Error setting ${typeLabel} for key "${key}": ${errorText(error)}`);
    throw error;
  }
}

const isInt = (value: unknown): value is number => typeof value === "number" && Number.isInteger(value);
const isStringArray = (value: unknown[]): value is string[] => value.every((text) => typeof text === "string");

/**
 * Typed access to the settings database. After an error, reading returns a default and removing does nothing; only
 * writing throws.
 */
export const PrefsDatabase = {
  getBool: (key: string, defaultValue: boolean) =>
    readSetting("bool", key, defaultValue, (v) => typeof v === "boolean"),
  getInt: (key: string, defaultValue: number) => readSetting("int", key, defaultValue, isInt),
  getString: (key: string, defaultValue: string) =>
    readSetting("string", key, defaultValue, (v) => typeof v === "string"),

  async getStringList(key: string, defaultValue: string[]): Promise<string[]> {
    // Accepts values that aren't lists, and returns the default for them below. Older versions stored such values under
    // some keys, so they aren't worth an error in the log.
    const value = await readSetting(
      "string list",
      key,
      defaultValue,
      (v): v is string[] => !Array.isArray(v) || isStringArray(v),
    );
    return Array.isArray(value) ? [...value] : defaultValue;
  },

  setBool: (key: string, value: boolean) => writeSetting("bool", key, value),
  setInt: (key: string, value: number) => writeSetting("int", key, value),
  setString: (key: string, value: string) => writeSetting("string", key, value),
  /** Stores a copy, because the caller may change the list later. */
  setStringList: (key: string, value: readonly string[]) => writeSetting("string list", key, [...value]),

  async remove(key: string) {
    try {
      await platform().settings.remove(key);
    } catch (error) {
      logDatabaseMessage(`Error removing key "${key}": ${errorText(error)}`);
    }
  },

  async getKeys(): Promise<string[]> {
    try {
      return (await platform().settings.getAll()).map(([key]) => key);
    } catch (error) {
      logDatabaseMessage(`Error getting all keys: ${errorText(error)}`);
      return [];
    }
  },

  async getAll(): Promise<Map<string, unknown>> {
    try {
      const all = new Map(await platform().settings.getAll());
      logDatabaseMessage(`Exported ${all.size} keys for backup`);
      return all;
    } catch (error) {
      logDatabaseMessage(`Error exporting all preferences: ${errorText(error)}`);
      return new Map();
    }
  },

  /** Writes all entries or, after an error, none. Other settings stay unchanged. */
  async restoreAll(entries: Map<string, SettingValue>) {
    try {
      await platform().settings.putAll([...entries]);
      logDatabaseMessage(`Restored ${entries.size} keys from backup`);
    } catch (error) {
      logDatabaseMessage(`CRITICAL: Error restoring preferences: ${errorText(error)}`);
      throw error;
    }
  },
};
