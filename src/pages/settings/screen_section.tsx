/*
 * Builds the settings section for rotation, split screen and the display's refresh rate. Rows are
 * collected in an array in display order, and the two split screen rows are added only if a
 * WebViewProvider is found. Changes go directly to the settings or to that provider. The refresh
 * rate row is a component of its own, because it has to wait for an asynchronous answer and keep
 * it in state.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { find, the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/** Settings for rotation and split screen, with the display's refresh rate. */
export function screenConfigurationSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const browser = find("WebViewProvider");
  const rows: SearchableRow[] = [
    {
      label: "Allow auto rotation",
      view: (
        <SwitchRow
          label="Allow auto rotation"
          value={settings.allowScreenRotation}
          onChange={settings.changeAllowScreenRotation.bind(settings)}
          help="If enabled, the interface will rotate from portrait to landscape if the device is rotated. Be aware that landscape might not be comfortable on narrow mobile devices. A browser only follows this in an installed app."
        />
      ),
    },
  ];
  // Both split screen rows read and write the browser provider, so without one they are left out
  // and the refresh rate row directly follows the rotation row.
  if (browser) {
    rows.push(
      {
        label: "Split screen",
        view: (
          <SelectRow
            label="Split screen"
            value={browser.splitScreenPosition}
            options={[
              ["off", "Off"],
              ["left", "Browser left"],
              ["right", "Browser right"],
            ]}
            onChange={(position) => browser.setSplitScreenPosition(position)}
            help="If enabled, the device screen will be split to show the main app and the browser simultaneously. A minimum width of 800 dpi is required."
          />
        ),
      },
      {
        label: "Split reverts to",
        view: (
          <SelectRow
            label="Split reverts to"
            value={browser.splitScreenRevertsToApp ? "app" : "browser"}
            options={[
              ["app", "App"],
              ["browser", "Browser"],
            ]}
            onChange={(chosenSide) => {
              // The setting is a boolean, but the row works with two names: "app" is stored as
              // true and "browser" as false, the reverse of the mapping in value above.
              browser.splitScreenRevertsToApp = chosenSide === "app";
            }}
            help="When split screen is no longer active (e.g., device rotated to a width lower than 800 dpi), this option determines whether the webview or the app remains in the foreground."
          />
        ),
      },
    );
  }
  rows.push({
    label: "High refresh rate",
    view: <CurrentRefreshRateRow help="Your browser chooses the display's refresh rate itself." />,
  });
  return { title: "SCREEN CONFIGURATION", rows };
}

/** Shows the display's refresh rate. There is no switch, because a browser chooses the rate itself. */
const CurrentRefreshRateRow = observer(({ help }: { help: string }) => {
  const settings = the("SettingsProvider");
  const [refreshRate, setRefreshRate] = useState<number>();
  // Asks once after the row appears, not repeatedly, so a later change of the display's rate isn't
  // picked up while the row stays mounted. Until an answer arrives, or if the rate is 0, the row
  // says "Unknown"; a rate of 59.94 is shown as 60 Hz.
  useEffect(() => {
    unawaited(
      settings.getRefreshRateInfo().then((info) => setRefreshRate(info.currentRefreshRate)),
      "refresh rate",
    );
  }, [settings]);
  return (
    <FormRow label="High refresh rate" help={help}>
      <span className="k-quiet">{refreshRate ? `Current: ${Math.round(refreshRate)} Hz` : "Current: Unknown"}</span>
    </FormRow>
  );
});
