/*
 * Builds the shortcut rows from two providers: SettingsProvider holds the on/off settings,
 * ShortcutsProvider the layout. The switch for the Profile section decides whether the layout rows
 * exist at all, so they are absent rather than disabled while it is off.
 */
import { mdiHeartOutline } from "@mdi/js";
import { the } from "../../config/registry.ts";
import { NavigationRow, SelectRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for the dashboard's shortcuts and their layout. */
export function shortcutsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const shortcuts = the("ShortcutsProvider");
  const rows: SearchableRow[] = [
    {
      label: "Configure shortcuts",
      view: (
        <NavigationRow
          label="Configure shortcuts"
          icon={mdiHeartOutline}
          openPage={() => the("Navigation").openPage("ShortcutsPage", {})}
        />
      ),
    },
    createSettingSwitchRow(
      "shortcutsEnabledProfile",
      "Use Profile section shortcuts",
      "Enable configurable shortcuts in the Profile section to quickly access your favorite sections in Zendra",
    ),
  ];
  // Read again on each call of the function. With the switch off the section has two rows, with it
  // on five, the added ones standing directly below the switch they depend on.
  if (settings.shortcutsEnabledProfile) {
    // Both change methods are passed on without their provider, so they must not rely on being
    // called as `shortcuts.…`. In each option the first string is the value given to them, such as
    // "gridcarousel", and the second is the text shown.
    rows.push(
      {
        label: "Profile shortcuts menu",
        view: (
          <SelectRow
            isIndented
            label="Profile shortcuts menu"
            value={shortcuts.shortcutMenu}
            options={[
              ["carousel", "Carousel"],
              ["grid", "Grid"],
              ["gridcarousel", "Grid carousel"],
            ]}
            onChange={shortcuts.changeShortcutMenu}
          />
        ),
      },
      {
        label: "Profile tile type",
        view: (
          <SelectRow
            isIndented
            label="Profile tile type"
            value={shortcuts.shortcutTile}
            options={[
              ["both", "Icon and text"],
              ["icon", "Only icon"],
              ["text", "Only text"],
            ]}
            onChange={shortcuts.changeShortcutTile}
          />
        ),
      },
      createSettingSwitchRow(
        "showShortcutEditIcon",
        "Show shortcuts edit icon",
        "Adds a dedicated icon at the end of the Profile shortcuts list to open the editor quickly.",
        true,
      ),
    );
  }
  return { title: "SHORTCUTS", rows };
}
