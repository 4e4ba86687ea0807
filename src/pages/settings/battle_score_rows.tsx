/*
 * Builds the settings rows for FFScouter and Ovik. A service that is off remotely or has no
 * configured address gets a quiet notice in place of its switch. The row builders are plain
 * functions that read the settings when called, so a caller must run them inside an observer for
 * the rows to follow changes. The preference for FFScouter adds a component of its own, which
 * holds the position of a slider until the user lets go.
 */
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SwitchRow } from "../../widgets/common/form.tsx";
import type { SearchableRow } from "../../widgets/settings/searchable_rows.tsx";

/** Settings for services that estimate other players' battle stats. */
export function createBattleScoreRows(): SearchableRow[] {
  const settings = the("SettingsProvider");
  const rows = [createFFScouterRow()];
  // Needs both the remote switch and the user's own status. Only 1 counts as on; 0 and -1 both
  // hide the preference row. The configured address isn't part of this test.
  const isFFScouterEnabled = settings.ffScouterEnabledStatusRemoteConfig && settings.ffScouterEnabledStatus === 1;
  if (isFFScouterEnabled) rows.push({ label: "Prefer FFScouter battle score", view: <PreferFFScouterRows /> });
  rows.push(createOvikRow());
  return rows;
}

const UnavailableServiceRow = ({ text }: { text: string }) => <FormRow label={<i className="k-quiet">{text}</i>} />;

/**
 * Checks the remote switch before the address, so a service that is off for everyone is reported
 * as such even if its address is missing too.
 */
function createFFScouterRow(): SearchableRow {
  const settings = the("SettingsProvider");
  const label = "Use FFScouter";
  if (!settings.ffScouterEnabledStatusRemoteConfig)
    return { label, view: <UnavailableServiceRow text="FFScouter temporarily deactivated" /> };
  if (!platform().config.serviceUrls.ffscouter) {
    return { label, view: <UnavailableServiceRow text="FFScouter has no address in your configuration file" /> };
  }
  // Opens the page that explains FFScouter's terms, where the user can switch the service on.
  const openInfoPage = () => unawaited(the("Navigation").openPage("FFScouterInfoPage", {}), label);
  const isFFScouterEnabled = settings.ffScouterEnabledStatus === 1;
  // Ignores the value that the switch passes and goes by the stored status. Switching off writes 0
  // at once. Switching on just opens the page, so the switch keeps showing off until the status
  // becomes 1.
  const toggleFFScouter = () => {
    if (isFFScouterEnabled) settings.ffScouterEnabledStatus = 0;
    else openInfoPage();
  };
  const helpText =
    "Enable FFScouter battle stats estimations in player profiles, war/retal cards and the FFScouter tab in the Chaining section";
  return {
    label,
    view: (
      <SwitchRow
        label={label}
        help={helpText}
        onInfoTap={openInfoPage}
        value={isFFScouterEnabled}
        onChange={toggleFFScouter}
      />
    ),
  };
}

/**
 * Makes the same two checks as the FFScouter row, in the same order.
 */
function createOvikRow(): SearchableRow {
  const settings = the("SettingsProvider");
  const label = "Use Ovik stats estimates";
  if (!settings.ovikStatsEnabledStatusRemoteConfig)
    return { label, view: <UnavailableServiceRow text="Ovik stats temporarily deactivated" /> };
  if (!platform().config.serviceUrls.ovik) {
    return { label, view: <UnavailableServiceRow text="Ovik has no address in your configuration file" /> };
  }
  // Has no page in between: both directions write the status at once, true as 1 and false as 0.
  const toggleOvikStats = (on: boolean) => {
    settings.ovikStatsEnabledStatus = on ? 1 : 0;
  };
  const helpText = "Enable Ovik stats estimations wherever spied or estimated stats of other players are shown";
  return {
    label,
    view: (
      <SwitchRow
        label={label}
        help={helpText}
        value={settings.ovikStatsEnabledStatus === 1}
        onChange={toggleOvikStats}
      />
    ),
  };
}

/**
 * A component and not a plain row builder, because the slider needs useState. As an observer it
 * also follows the preference and the stored months by itself.
 */
const PreferFFScouterRows = observer(() => {
  const settings = the("SettingsProvider");
  const { preferFFScouterOverEstimated: isFFScouterPreferred, ffsOverrideSpyMonths: storedMonths } = settings;
  // Null means that the stored months apply. While the user drags, this holds the slider's
  // position, so the setting is written once at the end and not for every step. With 3 stored and
  // the thumb dragged to 5, the label says 5 months while the setting stays 3; letting go stores
  // 5.
  const [sliderValue, setSliderValue] = useState<number | null>(null);
  // Uses ?? because 0 is a real position that means "Off". With ||, dragging from 3 down to 0
  // would show 3 again.
  const displayedMonths = sliderValue ?? storedMonths;
  const setFFScouterPreferred = (on: boolean) => {
    settings.preferFFScouterOverEstimated = on;
    // Clears the cached scores only when the preference is switched off. The setting is already
    // changed by then, and the switch doesn't wait for the clearing.
    if (!on) unawaited(the("FFScouterCacheController").clearCache(), "battle scores");
  };
  return (
    <>
      <SwitchRow
        label="Prefer FFScouter battle score"
        help="When enabled, player cards will show the FFScouter battle score estimate (~12.5M) instead of the vague range (2M-25M) for unspied targets. Disabling this clears the cache."
        value={isFFScouterPreferred}
        onChange={setFFScouterPreferred}
      />
      {isFFScouterPreferred && (
        <FormRow
          isIndented
          label={
            displayedMonths === 0
              ? "Override old spies: Off"
              : `Override spies older than ${formatCountWithUnit(displayedMonths, "month")}`
          }
          help="When set, FFS will replace spied stats on cards if the spy is older than the selected number of months. Sorting, filters, and Smart Score will also use FFS in that case."
        >
          <Slider
            aria-label="Override spies older than"
            sx={{ width: "45%" }}
            value={displayedMonths}
            min={0}
            max={12}
            valueLabelDisplay="auto"
            valueLabelFormat={(value) => (value === 0 ? "Off" : `${value}m`)}
            onChange={(_, value) => setSliderValue(value)}
            onChangeCommitted={(_, value) => {
              // Ends the local position, so that the label follows the setting again, which gets
              // the released value next.
              setSliderValue(null);
              settings.ffsOverrideSpyMonths = value;
            }}
          />
        </FormRow>
      )}
    </>
  );
});
