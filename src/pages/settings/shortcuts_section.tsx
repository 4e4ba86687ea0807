import { mdiHeartOutline } from "@mdi/js";
import { the } from "../../config/registry.ts";
import { OpenRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "./searchable_rows.tsx";

/** The dashboard's shortcuts: which, and how they look. */
export function shortcutsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const shortcuts = the("ShortcutsProvider");
  const rows: SearchableRow[] = [
    {
      label: "Configure shortcuts",
      view: (
        <OpenRow
          label="Configure shortcuts"
          icon={mdiHeartOutline}
          open={() => the("Navigation").open("ShortcutsPage", {})}
        />
      ),
    },
    {
      label: "Use Profile section shortcuts",
      view: (
        <SwitchRow
          label="Use Profile section shortcuts"
          value={settings.shortcutsEnabledProfile}
          onChange={(on) => {
            settings.shortcutsEnabledProfile = on;
          }}
          help="Enable configurable shortcuts in the Profile section to quickly access your favorite sections in Zendra"
        />
      ),
    },
  ];
  if (settings.shortcutsEnabledProfile) {
    rows.push(
      {
        label: "Profile shortcuts menu",
        view: (
          <SelectRow
            inner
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
            inner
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
      {
        label: "Show shortcuts edit icon",
        view: (
          <SwitchRow
            inner
            label="Show shortcuts edit icon"
            value={settings.showShortcutEditIcon}
            onChange={(on) => {
              settings.showShortcutEditIcon = on;
            }}
            help="Adds a dedicated icon at the end of the Profile shortcuts list to open the editor quickly."
          />
        ),
      },
    );
  }
  return { title: "SHORTCUTS", rows };
}
