import { mdiFormatText } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { getNameOfAheadSetting } from "../../providers/own_status/profile_notifications.ts";
import { analytics } from "../../services/analytics.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { TravelNotificationTextDialog } from "./travel_notification_text_dialog.tsx";

/** How long before the landing a reminder may come, with the code under which each choice is stored. */
type LeadTimeCodesAndLabels = readonly (readonly [code: string, label: string])[];

/** Lead times of a minute and more, for notifications and timers. */
const notificationAndTimerMinuteOptions: LeadTimeCodesAndLabels = [
  ["2", "1 minute"],
  ["3", "2 minutes"],
  ["4", "5 minutes"],
];
const notificationLeadTimeOptions: LeadTimeCodesAndLabels = [
  ["exact", "On time"],
  ["0", "20 seconds"],
  ["1", "40 seconds"],
  ...notificationAndTimerMinuteOptions,
];
const alarmLeadTimeOptions: LeadTimeCodesAndLabels = [
  ["0", "Same minute"],
  ["1", "1 minute before"],
  ["2", "2 minutes before"],
  ["3", "5 minutes before"],
];
/** Timers have slightly longer lead times than notifications, since they take longer to be noticed. */
const timerLeadTimeOptions: LeadTimeCodesAndLabels = [
  ["exact", "On time"],
  ["0", "30 seconds"],
  ["1", "45 seconds"],
  ...notificationAndTimerMinuteOptions,
];

interface LeadTimeRowProps {
  label: string;
  notificationType: NotificationType;
  options: LeadTimeCodesAndLabels;
}

const LeadTimeRow = observer(({ label, notificationType, options }: LeadTimeRowProps) => {
  const settings = the("SettingsProvider");
  const settingKey = getNameOfAheadSetting("travel", notificationType);
  const isStoredValueOffered = options.some(([code]) => code === settings[settingKey]);
  return (
    <SelectRow
      label={label}
      value={isStoredValueOffered ? settings[settingKey] : "0"}
      options={options}
      onChange={(code) => {
        settings[settingKey] = code;
      }}
    />
  );
});

/** Options for landing reminders: how early each type comes, and the notification's text. */
export default function TravelOptionsAndroid() {
  const [isTextDialogOpen, setIsTextDialogOpen] = useState(false);
  useEffect(() => analytics.logScreenView("travel_options"), []);
  return (
    <PageFrame
      title="Travel notification"
      appBarButtons={
        <IconButton icon={mdiFormatText} label="Title and body" captionIfRoom onTap={() => setIsTextDialogOpen(true)} />
      }
    >
      <div className="k-form">
        <p style={{ padding: "4px 0 12px" }}>
          Here you can specify your preferred notification trigger time before arrival. Tap the text icon in the appbar
          to change the notification title and body.
        </p>
        <LeadTimeRow label="Notification" notificationType="notification" options={notificationLeadTimeOptions} />
        <LeadTimeRow label="Alarm" notificationType="alarm" options={alarmLeadTimeOptions} />
        <LeadTimeRow label="Timer" notificationType="timer" options={timerLeadTimeOptions} />
      </div>
      {isTextDialogOpen && <TravelNotificationTextDialog onClose={() => setIsTextDialogOpen(false)} />}
    </PageFrame>
  );
}
