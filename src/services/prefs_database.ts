import { platform } from "../platform/platform.ts";
import type { SettingValue } from "../platform/stores.ts";
import { errorText, log } from "../utils/log.ts";

const logDatabase = (text: string) => log(text, "PrefsDB");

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
    logDatabase(`Error getting ${typeLabel} for key "${key}": ${errorText(error)}`);
    return defaultValue;
  }
}

async function writeSetting(typeLabel: string, key: string, value: SettingValue) {
  try {
    await platform().settings.put(key, value);
  } catch (error) {
    logDatabase(`Error setting ${typeLabel} for key "${key}": ${errorText(error)}`);
    throw error;
  }
}

const isInt = (value: unknown): value is number => typeof value === "number" && Number.isInteger(value);
const isStringArray = (value: unknown[]): value is string[] => value.every((text) => typeof text === "string");

/** Typed access to the settings database. Reads return a default instead of failing; writes throw errors. */
export const PrefsDatabase = {
  getBool: (key: string, defaultValue: boolean) =>
    readSetting("bool", key, defaultValue, (v) => typeof v === "boolean"),
  getInt: (key: string, defaultValue: number) => readSetting("int", key, defaultValue, isInt),
  getString: (key: string, defaultValue: string) =>
    readSetting("string", key, defaultValue, (v) => typeof v === "string"),

  async getStringList(key: string, defaultValue: string[]): Promise<string[]> {
    // Returns the default without logging an error for values of other types, which older versions stored under some of
    // these keys.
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
      logDatabase(`Error removing key "${key}": ${errorText(error)}`);
    }
  },

  async getKeys(): Promise<string[]> {
    try {
      return (await platform().settings.getAll()).map(([key]) => key);
    } catch (error) {
      logDatabase(`Error getting all keys: ${errorText(error)}`);
      return [];
    }
  },

  async getAll(): Promise<Map<string, unknown>> {
    try {
      const all = new Map(await platform().settings.getAll());
      logDatabase(`Exported ${all.size} keys for backup`);
      return all;
    } catch (error) {
      logDatabase(`Error exporting all preferences: ${errorText(error)}`);
      return new Map();
    }
  },

  /** Writes all entries or, after an error, none. Other settings stay unchanged. */
  async restoreAll(entries: Map<string, SettingValue>) {
    try {
      await platform().settings.putAll([...entries]);
      logDatabase(`Restored ${entries.size} keys from backup`);
    } catch (error) {
      logDatabase(`CRITICAL: Error restoring preferences: ${errorText(error)}`);
      throw error;
    }
  },
};
