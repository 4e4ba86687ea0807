/*
 * Offers the choice between two sources of spied stats, a summary of the stored spies, and ways to
 * manage or delete them. The source is kept in SettingsProvider and the spies in SpiesController.
 * The summary reads both while rendering, so it describes the source chosen in the row above it.
 */
import { mdiClockOutline, mdiDatabaseOutline, mdiDelete, mdiIncognito } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { FormRow, NavigationRow, SelectRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";
import { spiesSourceNames, TimeSinceSpiesUpdate } from "../../widgets/spies/spies_source.tsx";

/** Settings for the source of spied battle stats, and the number and age of stored spies. Hidden if there are neither. */
export function spiesSection(): SearchableSection | null {
  // Null leaves out the section with its title, which an empty list of rows would not do. The test
  // comes first, so nothing else is read for a hidden section.
  if (!the("SpiesController").hasConfiguredSiteOrSpies) return null;
  const settings = the("SettingsProvider");
  // The summary is a component of its own rather than text built here, so that a new number of
  // spies renders only that row again and the list needn't be rebuilt.
  const rows = [
    {
      label: "Spies source",
      view: (
        <SelectRow
          label="Spies source"
          help="Choose the source of spied stats. This affects the stats shown when you visit a profile in the browser, as well as those shown in the War section (Chaining)"
          value={settings.spiesSource}
          options={[
            ["ovik", spiesSourceNames.ovik],
            ["zendraStats", spiesSourceNames.zendraStats],
          ]}
          onChange={(chosenSource) => {
            // Assigned directly, without a change method. The summary uses the same property as
            // the key into `spiesSourceNames`, so a new source also needs a name there.
            settings.spiesSource = chosenSource;
          }}
        />
      ),
    },
    { label: "Spies", view: <StoredSpiesSummary /> },
    {
      label: "Manage spies",
      view: (
        <NavigationRow
          label="Manage spies"
          icon={mdiIncognito}
          openPage={() => the("Navigation").openDialog("SpiesManagementDialog", {})}
        />
      ),
    },
    createSettingSwitchRow(
      "allowMixedSpiesSources",
      "Allow mixed sources",
      "Whilst enabled, if a target's spy info cannot be found in the preferred source, it will also be taken from the other source if available. Switching sources preserves info unless the new source also contains a spy for the target.",
    ),
    {
      label: "Delete spies",
      view: (
        <FormRow
          label="Delete spies"
          help="Deletes all spies information from the local database if you prefer not to use spies info or if there is an issue with the downloaded stats."
          isRowTappable
        >
          <IconButton icon={mdiDelete} label="Delete spies" onTap={deleteSpiesWithToast} />
        </FormRow>
      ),
    },
  ];
  return { title: "SPIES", rows };
}

/**
 * Runs straight from the tap, without asking first. The toast appears only if `deleteSpies`
 * returns without throwing. If no site is configured, deleting the last spies can also make
 * `spiesSection` return null the next time it is called.
 */
function deleteSpiesWithToast() {
  the("SpiesController").deleteSpies();
  showToast({ text: "Spies deleted!", color: toastPalette.blue, seconds: 1 });
}

/**
 * The explicit space string after the colon is needed, because JSX drops the line break there.
 * With 120 spies the line ends in "database: 120 spies" instead of "database:120 spies".
 */
const StoredSpiesSummary = observer(() => (
  <div className="k-opt k-in">
    <span style={{ display: "grid", gap: 4 }}>
      <span className="k-line">
        <Icon path={mdiDatabaseOutline} size="s" />
        {spiesSourceNames[the("SettingsProvider").spiesSource]} database:{" "}
        {the("SpiesController").spyListFromChosenSource.receivedCount} spies
      </span>
      <span className="k-line">
        <Icon path={mdiClockOutline} size="s" />
        <TimeSinceSpiesUpdate />
      </span>
    </span>
  </div>
));
