import type { SettingsStore } from "../src/platform/stores.ts";
import type { SettingKey } from "../src/services/prefs_table.ts";
import { errorText, log } from "../src/utils/log.ts";
import { withTimeout } from "../src/utils/with_timeout.ts";
import type { HomeWidgetStore } from "./services/widgets.ts";

const themeNames: unknown[] = ["light", "dark", "extraDark"];
/** Maximum time for reading the theme, so that a hanging disk doesn't keep the page from loading. */
const maxThemeReadMs = 1000;

/**
 * Returns the `<html>` attribute for the stored theme of the page at this path. Null: the page follows the device's
 * theme. Signed-out browsers get the attribute too, so it must not reveal anything else.
 */
export async function getThemeAttribute(
  path: string,
  settings: SettingsStore,
  homeWidgetStore: HomeWidgetStore,
): Promise<string | null> {
  const readThemeAttribute = async () => {
    if (path.startsWith("/widgets"))
      return (await homeWidgetStore.readValue("darkMode")) === true ? 'class="dark"' : null;
    if (path !== "/" || (await settings.get("zendraVesk_syncDeviceTheme" satisfies SettingKey)) === true) return null;
    const theme = await settings.get("kuvo_theme" satisfies SettingKey);
    return themeNames.includes(theme) ? `data-theme="${theme}"` : null;
  };
  try {
    return await withTimeout(readThemeAttribute(), maxThemeReadMs, new Error("took too long"));
  } catch (error) {
    log(`theme of the page: ${errorText(error)}`, "host");
    return null;
  }
}
