import { platform } from "../platform/platform.ts";

const text = async (key: string, missing: string) => {
  const value = await platform().keyValue.get(key);
  return typeof value === "string" ? value : missing;
};

/** The few settings that background work reads, from the copy that needs no settings database. */
export const BackgroundPrefs = {
  getOwnDetails: () => text("kuvo_ownDetails", ""),
  getDefaultTimeFormat: () => text("kuvo_defaultTimeFormat", "24"),
  getDefaultTimeZone: () => text("kuvo_defaultTimeZone", "local"),
  async getActiveShortcutsList(): Promise<string[]> {
    const value = await platform().keyValue.get("kuvo_activeShortcutsList");
    return Array.isArray(value) ? value : [];
  },
};
