/*
 * Builds the section for notifications, vibration and manual alarms. Most rows read and write
 * SettingsProvider through switches, while the vibration choice goes through the page's state,
 * which also supplies the status of the notification channels. The section is a snapshot of these
 * values, so the caller has to build it again when they change.
 */
import { the } from "../../config/registry.ts";
import { showDialog } from "../../providers/navigation.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import {
  DeviceNotificationsRow,
  deviceNotificationsLabel,
} from "../../widgets/notifications/device_notifications_row.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";
import { AnotherBrowserSignInRow, anotherBrowserSignInLabel } from "./another_browser_sign_in_row.tsx";
import type { SettingsPageState } from "./settings_page_state.ts";

const vibrationHelp = "This vibration applies to automatic alerts while the app is active or in the background.";

/** Settings for notifications and alarms. */
export function notificationsSection(state: SettingsPageState): SearchableSection {
  const settings = the("SettingsProvider");
  // "as they were" is the idle value and hides the status text. Any other value is put at the end
  // of a sentence for the user, so new values must read well after "The notification channels
  // are".
  const { channelsRebuildStatus } = state;
  // The order here is the display order. The first two labels are imported together with their
  // components, so that the row's label and its view can't drift apart. The vibration row hands
  // the choice to the state and doesn't assign the setting itself, because a change there does
  // more than store a value. Its status text has the role "status", so screen readers announce it
  // when it changes.
  const rows: SearchableRow[] = [
    { label: deviceNotificationsLabel, view: <DeviceNotificationsRow /> },
    { label: anotherBrowserSignInLabel, view: <AnotherBrowserSignInRow /> },
    {
      label: "Discreet local notifications",
      view: (
        <SettingSwitchRow
          settingName="discreetNotifications"
          label="Discreet local notifications"
          onInfoTap={() => showDialog("DiscreetInfo", {})}
        />
      ),
    },
    createSettingSwitchRow(
      "removeNotificationsOnLaunch",
      "Remove notifications on launch",
      "This will remove all Zendra Kuvo notifications from your notifications bar when you launch the app. Deactivate it if you prefer to clear them manually.",
    ),
    {
      label: "Alerts vibration",
      view: (
        <SelectRow
          label="Alerts vibration"
          value={settings.vibration}
          options={[
            ["no-vib", "Off"],
            ["short", "Short"],
            ["medium", "Medium"],
            ["long", "Long"],
          ]}
          onChange={state.changeAndPlayVibration}
          help={
            <>
              {vibrationHelp}
              {channelsRebuildStatus !== "as they were" && (
                <span role="status"> The notification channels are {channelsRebuildStatus}.</span>
              )}
            </>
          }
        />
      ),
    },
    createSettingSwitchRow("manualAlarmSound", "Manual alarm sound"),
    createSettingSwitchRow(
      "manualAlarmVibration",
      "Manual alarm vibration",
      "Applies to manually activated alarms in all sections (Travel, Loot, Profile, etc.).",
    ),
  ];
  return { title: "NOTIFICATIONS", rows };
}
