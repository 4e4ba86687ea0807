import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { type ProfileNotification, profileNotifications } from "../../../providers/own_status/profile_notifications.ts";
import type { NotificationType } from "../../../services/exact_alarms.ts";
import { ReminderButton } from "../../../widgets/notifications/reminder_button.tsx";

interface Props {
  /** What the reminder is for, e.g. "energy" or "travel". */
  event: ProfileNotification;
  /** Notification type to use instead of the one from the settings. The button then shows the type as its caption. */
  notificationTypeOverride?: NotificationType;
}

/** Sets or cancels the reminder for one of the dashboard's events. */
export const DashboardReminderButton = observer(({ event, notificationTypeOverride }: Props) => (
  <ReminderButton
    reminders={the("OwnStatusController").ownReminders.reminders}
    eventId={profileNotifications[event].id}
    eventName={profileNotifications[event].eventName.toLowerCase()}
    notificationTypeOverride={notificationTypeOverride}
    hasCaption={notificationTypeOverride !== undefined}
  />
));
