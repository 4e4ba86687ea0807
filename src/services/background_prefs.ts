import { platform } from "../platform/platform.ts";

const readTextFromKeyValueStore = async (key: string, defaultValue: string) => {
  const value = await platform().keyValue.get(key);
  return typeof value === "string" ? value : defaultValue;
};

/**
 * The settings that background work needs. They are read from copies in the key-value store, without the settings
 * database.
 */
export const BackgroundPrefs = {
  getOwnDetails: () => readTextFromKeyValueStore("kuvo_ownDetails", ""),
  getDefaultTimeFormat: () => readTextFromKeyValueStore("kuvo_defaultTimeFormat", "24"),
  getDefaultTimeZone: () => readTextFromKeyValueStore("kuvo_defaultTimeZone", "local"),
  async getActiveShortcutsList(): Promise<string[]> {
    const value = await platform().keyValue.get("kuvo_activeShortcutsList");
    return Array.isArray(value) ? value : [];
  },
};
