/*
 * Builds the settings rows for the user's own scripts out of the provider found in the registry.
 * The main switch is there in either state, while the switch for update notices and the link to
 * the script manager join it only when scripts are on. Each row pairs a plain text label with its
 * rendered view.
 */
import { mdiScriptTextOutline } from "@mdi/js";
import { find, the } from "../../config/registry.ts";
import { NavigationRow, SwitchRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/** Settings for the user's userscripts. Returns null if the feature is missing. */
export function createUserScriptsSection(): SearchableSection | null {
  const userScripts = find("UserScriptsProvider");
  if (!userScripts) return null;
  const rows = [
    {
      label: "Enable custom user scripts",
      view: (
        <SwitchRow
          label="Enable custom user scripts"
          help="You can load custom user scripts in the browser"
          value={userScripts.userScriptsEnabled}
          onChange={userScripts.setUserScriptsEnabled}
        />
      ),
    },
  ];
  // The flag is read while the section is being built, so these two rows come or go only when the
  // caller builds the section again.
  if (userScripts.userScriptsEnabled) {
    rows.push(
      {
        label: "Notify for Script Updates",
        view: (
          <SwitchRow
            label="Notify for Script Updates"
            value={userScripts.userScriptsNotifyUpdates}
            onChange={userScripts.setUserScriptsNotifyUpdates}
          />
        ),
      },
      {
        label: "Manage scripts",
        view: (
          <NavigationRow
            label="Manage scripts"
            icon={mdiScriptTextOutline}
            openPage={() => the("Navigation").openPage("UserScriptsPage", {})}
          />
        ),
      },
    );
  }
  return { title: "USER SCRIPTS", rows };
}
