import type { SettingsStore } from "../src/platform/stores.ts";
import { inTime } from "../src/utils/in_time.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { HomeScreen } from "./services/widgets.ts";

const themes: unknown[] = ["light", "dark", "extraDark"];
/** A disk that hangs must not keep the page from loading. */
const maxWaitMs = 1000;

/**
 * Returns the attribute of `<html>` that gives the page at this path its stored theme, or null where the device decides.
 * Also browsers that aren't let in get it, so it must not tell anything else.
 */
export async function themeOfPage(path: string, settings: SettingsStore, widgets: HomeScreen): Promise<string | null> {
  const read = async () => {
    if (path.startsWith("/widgets")) return (await widgets.read("darkMode")) === true ? 'class="dark"' : null;
    if (path !== "/" || (await settings.get("zendraVesk_syncDeviceTheme")) === true) return null;
    const theme = await settings.get("kuvo_theme");
    return themes.includes(theme) ? `data-theme="${theme}"` : null;
  };
  try {
    return await inTime(read(), maxWaitMs, new Error("took too long"));
  } catch (error) {
    log(`theme of the page: ${errorText(error)}`, "host");
    return null;
  }
}
