/*
 * Edits the settings that decide how and when loot reminders come. The chosen type controls the
 * second row: it selects the list of lead times, the setting that holds the choice, and the note
 * about whole minutes for alarms. Changes go straight into the settings provider, so the page has
 * no state of its own.
 */
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { getChosenLeadTimeOption, leadTimeOptionsByType, leadTimeSettingNamesByType } from "./lead_times.ts";

const notificationTypeOptions = [
  ["notification", "Notification"],
  ["alarm", "Alarm"],
  ["timer", "Timer"],
] as const;

/** Options for loot reminders: notification, alarm or timer, and how long before the event. */
const LootNotificationsAndroid = observer(({ isRangersScheduleOnLootPage }: Pages["LootNotificationsAndroid"]) => {
  const settings = the("SettingsProvider");
  const notificationType = settings.lootNotificationType;
  // The empty dependency list logs the view when the page is mounted, not again when a setting
  // changes.
  useEffect(() => analytics.logScreenView("loot_notification"), []);
  return (
    <PageFrame title="Loot options">
      <div className="k-form">
        <p style={{ padding: "4px 0 12px" }}>
          Here you can specify your preferred alerting method and launch time before the loot level is reached
          {isRangersScheduleOnLootPage && " (also applies to Loot Rangers, if available)"}
        </p>
        <SelectRow
          label="Loot"
          value={notificationType}
          options={notificationTypeOptions}
          onChange={(chosen) => {
            settings.lootNotificationType = chosen;
          }}
        />
        <SelectRow
          label="Launch time"
          help={notificationType === "alarm" && "(alarms are set on the minute)"}
          value={getChosenLeadTimeOption(notificationType)[0]}
          options={leadTimeOptionsByType[notificationType].map(([code, label]) => [code, label] as const)}
          onChange={(code) => {
            // Writes to the setting of the current type, so switching from alarm to timer and back
            // keeps the alarm's choice. This matters because a code differs by type: "1" is 2
            // minutes for alarms but 1 minute for timers.
            settings[leadTimeSettingNamesByType[notificationType]] = code;
          }}
        />
      </div>
    </PageFrame>
  );
});
export default LootNotificationsAndroid;
