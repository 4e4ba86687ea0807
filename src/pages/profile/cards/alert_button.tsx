import { observer } from "mobx-react-lite";
import type { NotificationType } from "../../../services/exact_alarms.ts";
import { ReminderButton } from "../../../widgets/notifications/reminder_button.tsx";
import { type ProfileNotification, profileNotifications } from "../profile_notification.ts";
import type { CardProps } from "./card_props.ts";

interface Props extends CardProps {
  event: ProfileNotification;
  /** In place of the player's choice for that event; the button then says in words which one it is. */
  type?: NotificationType;
}

/** The alert for one of the dashboard's events. */
export const AlertButton = observer(({ page, event, type }: Props) => (
  <ReminderButton
    reminders={page.alerts.reminders}
    subject={profileNotifications[event]}
    name={event}
    kind={type}
    worded={type !== undefined}
  />
));
