/*
 * Builds two sections of the settings page as data: a title and rows that pair a label with a
 * view. The section for partners links to another page and is null when none of its services is
 * configured. The section for the call rate makes a switch for each entry of a table; the switches
 * read from a stream of the ApiCallerController and write to the controller itself.
 */
import { the } from "../../config/registry.ts";
import { hasServiceAddress } from "../../services/outside_service.ts";
import { NavigationRow, SwitchRow } from "../../widgets/common/form.tsx";
import { useStreamValue } from "../../widgets/common/use_stream.ts";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/**
 * One configured service out of these is enough for the link to appear.
 */
const servicesWithAlternativeKey = ["ovik", "zendrastats", "ffscouter"] as const;

/** Link to the separate API keys for outside services. Hidden if none of these services is configured. */
export function externalPartnersSection(): SearchableSection | null {
  if (!servicesWithAlternativeKey.some(hasServiceAddress)) return null;
  const row = {
    label: "Alternative API keys",
    view: (
      <NavigationRow
        label="Alternative API keys"
        help="Use this section to configure alternative API keys for the external partners that Zendra Kuvo connects with. CAUTION: ensure these other keys are working correctly, as Zendra Kuvo is unable to check for errors and certain sections may stop working"
        isHelpShownInFull
        openPage={() => the("Navigation").openPage("AlternativeKeysPage", {})}
      />
    ),
  };
  return { title: "EXTERNAL PARTNERS", rows: [row] };
}

/**
 * Each entry holds the name of a setting, its label and its help text. The name must exist both as
 * a field of the ApiCallerController and in the value of its stream. Because of "as const", the
 * names form a union type, so a misspelled one fails to compile.
 */
const apiRateSwitchConfigs = [
  [
    "showApiRateInDrawer",
    "Display API call rate",
    "Enables a small progress bar at the top of the main drawer menu, with real-time count of the number of API calls performed in the last minute",
  ],
  [
    "showApiMaxCallWarning",
    "Warn max. call rate",
    "If enabled, a quick message will be shown when approaching (95 calls in 60 seconds) the maximum API call rate. This message will be then inhibited for 30 seconds",
  ],
  [
    "delayCalls",
    "Delay API calls",
    "Artificially delay API calls above 95 in 60 seconds to avoid hitting the max API rate. If enabled, the current queue information will be shown in the main drawer menu API bar. NOTE: this option cannot take into account API calls generated outside of Zendra Kuvo",
  ],
] as const;

/** Creates the section with settings for the number of API calls per minute. */
export function apiRateSection(): SearchableSection {
  // Each switch is a component of its own because it calls the hook useStreamValue, which a plain
  // function like this one must not call.
  const rows = apiRateSwitchConfigs.map(([name, label, help]) => ({
    label,
    view: <ApiRateSettingSwitch name={name} label={label} help={help} />,
  }));
  return { title: "API CALL RATE", rows };
}

function ApiRateSettingSwitch({
  name,
  label,
  help,
}: {
  name: (typeof apiRateSwitchConfigs)[number][0];
  label: string;
  help: string;
}) {
  const apiCaller = the("ApiCallerController");
  const value = useStreamValue(apiCaller.apiSettingsStream)[name];
  return (
    <SwitchRow
      label={label}
      help={help}
      value={value}
      onChange={(on) => {
        // Keeps no local state: the switch shows the new value when the stream delivers it.
        apiCaller[name] = on;
      }}
    />
  );
}
