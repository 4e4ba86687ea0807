import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import {
  type ProfileNotification,
  profileNotificationIds,
} from "../../../providers/own_status/profile_notification.ts";
import type { NotificationType } from "../../../services/exact_alarms.ts";
import { ReminderButton } from "../../../widgets/notifications/reminder_button.tsx";

interface Props {
  /** What the reminder is for, e.g. "energy" or "travel". */
  event: ProfileNotification;
  /** Notification type to use instead of the one from the settings. The button then shows the type as its caption. */
  notificationTypeOverride?: NotificationType;
}

/** Turns an event's name into words for screen readers: "rankedWar" becomes "ranked war". */
const getAccessibleEventName = (event: ProfileNotification) =>
  event.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/** Sets or cancels the reminder for one of the dashboard's events. */
export const DashboardReminderButton = observer(({ event, notificationTypeOverride }: Props) => (
  <ReminderButton
    reminders={the("OwnStatusController").ownReminders.reminders}
    eventId={profileNotificationIds[event]}
    eventName={getAccessibleEventName(event)}
    notificationTypeOverride={notificationTypeOverride}
    hasCaption={notificationTypeOverride !== undefined}
  />
));
