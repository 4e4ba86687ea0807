/*
 * Builds a fixed list of rows for the clock and time formats. Each select shows a value of
 * SettingsProvider and hands the choice back to a change method of the same provider, so nothing
 * is stored here. The last row is a switch identified by the name of its setting.
 */
import { the } from "../../config/registry.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for time formats and the game's clock. */
export function timeSection(): SearchableSection {
  const settings = the("SettingsProvider");
  // The seconds are stored as a boolean but the select works with strings, so the value is
  // converted both ways: false is shown as "hide", and choosing "show" passes true. A choice other
  // than "show" counts as false, so renaming that string means changing it in the value, the
  // option and the comparison together. The handlers are arrow functions, which keeps `settings`
  // as the `this` of the methods they call.
  const rows = [
    {
      label: "Time format",
      view: (
        <SelectRow
          label="Time format"
          value={settings.currentTimeFormat}
          options={[
            ["h24", "24 hours"],
            ["h12", "12 hours"],
          ]}
          onChange={(format) => settings.changeTimeFormat(format)}
        />
      ),
    },
    {
      label: "Time zone",
      view: (
        <SelectRow
          label="Time zone"
          value={settings.currentTimeZone}
          options={[
            ["localTime", "Local Time (LT)"],
            ["zendraTime", "Zendra City Time (ZCT)"],
          ]}
          onChange={(zone) => settings.changeTimeZone(zone)}
        />
      ),
    },
    {
      label: "Show date in clock",
      view: (
        <SelectRow
          label="Show date in clock"
          value={settings.showDateInClock}
          options={[
            ["off", "Off"],
            ["dayfirst", "On (d/m)"],
            ["monthfirst", "On (m/d)"],
          ]}
          onChange={(date) => settings.changeShowDateInClock(date)}
          help="Add an extra row for the date wherever the ZCT clock is shown. You can also specify the desired format (day/month or month/day)"
        />
      ),
    },
    {
      label: "Seconds in clock",
      view: (
        <SelectRow
          label="Seconds in clock"
          value={settings.showSecondsInClock ? "show" : "hide"}
          options={[
            ["show", "Show"],
            ["hide", "Hide"],
          ]}
          onChange={(choice) => settings.changeShowSecondsInClock(choice === "show")}
        />
      ),
    },
    createSettingSwitchRow(
      "zctClockHighlightsEvents",
      "Highlight events",
      "If enabled, the ZCT Clock will be highlighted whenever there is an event or competition active in Zendra",
    ),
  ];
  // No row depends on a setting, so the section has the same five rows on each call.
  return { title: "TIME", rows };
}
