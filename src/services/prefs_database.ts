import { platform } from "../platform/platform.ts";
import type { SettingValue } from "../platform/stores.ts";
import { errorText, log } from "../utils/log.ts";

const note = (text: string) => log(text, "PrefsDB");

/** Reads never fail: a missing value, one of another kind and any error give the default. */
async function read<T>(kind: string, key: string, missing: T, accept: (value: unknown) => value is T): Promise<T> {
  try {
    const value = await platform().settings.get(key);
    if (value === undefined || value === null) return missing;
    if (!accept(value)) throw new Error(`holds a ${Array.isArray(value) ? "list" : typeof value}`);
    return value;
  } catch (error) {
    note(`Error getting ${kind} for key "${key}": ${errorText(error)}`);
    return missing;
  }
}

async function write(kind: string, key: string, value: SettingValue) {
  try {
    await platform().settings.put(key, value);
  } catch (error) {
    note(`Error setting ${kind} for key "${key}": ${errorText(error)}`);
    throw error;
  }
}

const isInt = (value: unknown): value is number => typeof value === "number" && Number.isInteger(value);
const isTexts = (value: unknown[]): value is string[] => value.every((text) => typeof text === "string");

/** The settings database as the app sees it: typed reads with a default, writes that pass their errors on. */
export const PrefsDatabase = {
  getBool: (key: string, missing: boolean) => read("bool", key, missing, (v) => typeof v === "boolean"),
  getInt: (key: string, missing: number) => read("int", key, missing, isInt),
  getString: (key: string, missing: string) => read("string", key, missing, (v) => typeof v === "string"),

  async getStringList(key: string, missing: string[]): Promise<string[]> {
    // A value that is no list at all is no error here; older versions kept other kinds under some of these keys.
    const value = await read("string list", key, missing, (v): v is string[] => !Array.isArray(v) || isTexts(v));
    return Array.isArray(value) ? [...value] : missing;
  },

  setBool: (key: string, value: boolean) => write("bool", key, value),
  setInt: (key: string, value: number) => write("int", key, value),
  setString: (key: string, value: string) => write("string", key, value),
  /** Stores the list as it is now: callers go on changing theirs. */
  setStringList: (key: string, value: readonly string[]) => write("string list", key, [...value]),

  async remove(key: string) {
    try {
      await platform().settings.remove(key);
    } catch (error) {
      note(`Error removing key "${key}": ${errorText(error)}`);
    }
  },

  async getKeys(): Promise<string[]> {
    try {
      return (await platform().settings.all()).map(([key]) => key);
    } catch (error) {
      note(`Error getting all keys: ${errorText(error)}`);
      return [];
    }
  },

  async getAll(): Promise<Map<string, unknown>> {
    try {
      const all = new Map(await platform().settings.all());
      note(`Exported ${all.size} keys for backup`);
      return all;
    } catch (error) {
      note(`Error exporting all preferences: ${errorText(error)}`);
      return new Map();
    }
  },

  /** Writes all entries or none; keys that are not among them stay. */
  async restoreAll(entries: Map<string, SettingValue>) {
    try {
      await platform().settings.putAll([...entries]);
      note(`Restored ${entries.size} keys from backup`);
    } catch (error) {
      note(`CRITICAL: Error restoring preferences: ${errorText(error)}`);
      throw error;
    }
  },
};
