/*
 * Builds the settings section that chooses where the members' nerve bar figures come from and
 * whether the faction uses the second version of organized crimes. The current source is read from
 * the settings when the function runs, and the same value picks both the selected option and the
 * help text. A choice is written straight back to the settings; the switch row is made by a shared
 * helper from the setting's name.
 */
import { the } from "../../config/registry.ts";
import { hasNerveSourceAddress } from "../../providers/natural_nerve/natural_nerve.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";
import { spiesSourceNames } from "../../widgets/spies/spies_source.tsx";

const nerveBarSourceHelp =
  "Choose the source of the Natural Nerve Bar (NNB) that will be shown for each member of your faction available to plan an organized crime";

/** Settings for the faction's organized crimes. */
export function createOrganizedCrimesSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const nerveBarSource = settings.naturalNerveBarSource;
  // "off" needs no address, so it counts as available without a lookup. That also leaves only
  // named sources for the message below: "ovik" without an address shows the name of that source
  // from spiesSourceNames.
  const isSourceAvailable = nerveBarSource === "off" || hasNerveSourceAddress(nerveBarSource);
  const rows = [
    {
      label: "Nerve bar source",
      view: (
        <SelectRow
          label="Nerve bar source"
          help={
            isSourceAvailable
              ? nerveBarSourceHelp
              : `${spiesSourceNames[nerveBarSource]} has no address in your configuration file`
          }
          value={nerveBarSource}
          options={[
            ["off", "Disabled"],
            ["ovik", spiesSourceNames.ovik],
            ["zendraStats", spiesSourceNames.zendraStats],
          ]}
          onChange={(chosenSource) => {
            settings.naturalNerveBarSource = chosenSource;
          }}
        />
      ),
    },
    createSettingSwitchRow(
      "playerInOCv2",
      "Organized Crimes v2 in use",
      "Zendra Kuvo will try to identify if your faction has changed to OC v2. If you would like to remain in OC v1 (e.g.: if you join an OC1 faction), revert back by using this toggle",
    ),
  ];
  return { title: "ORGANIZED CRIMES", rows };
}
