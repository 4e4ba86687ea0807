/*
 * Builds the theme rows from two providers: ThemeProvider holds the active theme and its variants,
 * SettingsProvider the rules for syncing it with the device and the web. Turning on the device
 * sync also adjusts the active theme at once. The row for the dark equivalent exists only while
 * app and web are synced.
 */
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for the theme. The light and dark switch itself is in the drawer. */
export function themeSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const themeProvider = the("ThemeProvider");
  // Stores the choice first. Turning the sync off ends there and leaves the active theme as it is,
  // even if the sync had set it.
  const setFollowsDeviceTheme = (on: boolean) => {
    settings.syncDeviceTheme = on;
    if (!on) return;
    const isDeviceDark = platform().clientDevice.getColorScheme() === "dark";
    // Treats each theme except "light" as dark and changes it only if it is on the wrong side. On
    // a dark device "light" becomes "dark", but another dark theme is kept. On a light device,
    // whatever isn't "light" becomes "light".
    if (isDeviceDark && themeProvider.currentTheme === "light") themeProvider.changeTheme("dark");
    else if (!isDeviceDark && themeProvider.currentTheme !== "light") themeProvider.changeTheme("light");
  };
  const rows: SearchableRow[] = [
    {
      label: "Theme description",
      isSearchable: false,
      view: (
        <p className="k-help">
          <TextWithMoreButton text="Please note that the main theme selector switch is located in the drawer menu of Zendra Kuvo. Here you will be able to select other theming options" />
        </p>
      ),
    },
    {
      label: "Use Material theme",
      view: (
        <SwitchRow
          label="Use Material theme"
          value={themeProvider.useMaterial3}
          onChange={(on) => {
            themeProvider.useMaterial3 = on;
          }}
        />
      ),
    },
    {
      label: "Sync app with device theme",
      view: (
        <SwitchRow
          label="Sync app with device theme"
          value={settings.syncDeviceTheme}
          onChange={setFollowsDeviceTheme}
        />
      ),
    },
    createSettingSwitchRow("syncZendraWebTheme", "Sync app and web themes"),
  ];
  // Evaluated before the last row is added, so that this row lands directly below the switch that
  // controls it.
  if (settings.syncZendraWebTheme) {
    // The value is read from `darkThemeToSync` but changed through the method
    // `darkThemeToSyncFromWeb`, despite the similar names.
    rows.push({
      label: "Dark theme equivalent",
      view: (
        <SelectRow
          label="Dark theme equivalent"
          isIndented
          value={settings.darkThemeToSync}
          options={[
            ["dark", "Dark"],
            ["extraDark", "Extra Dark"],
          ]}
          onChange={(name) => settings.darkThemeToSyncFromWeb(name)}
          help="Specifies which dark theme is activated when the web or device switches to dark mode"
        />
      ),
    });
  }
  // Added separately to stay last in both cases: as the fifth row without the dark equivalent, as
  // the sixth with it.
  rows.push({
    label: "Accessible text colors",
    view: (
      <SwitchRow
        label="Accessible text colors"
        value={themeProvider.accesibilityNoTextColors}
        onChange={(on) => {
          themeProvider.accesibilityNoTextColors = on;
        }}
        help="Replaces colored texts with the default color for improved accessibility; applies only to the app, not the web."
      />
    ),
  });
  return { title: "THEME", rows };
}
