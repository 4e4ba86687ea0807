import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { type ProfileNotification, profileNotifications } from "../../../providers/own_status/profile_notification.ts";
import type { NotificationType } from "../../../services/exact_alarms.ts";
import { ReminderButton } from "../../../widgets/notifications/reminder_button.tsx";

interface Props {
  event: ProfileNotification;
  /** In place of the player's choice for that event; the button then says in words which one it is. */
  type?: NotificationType;
}

/** "rankedWar" as a screen reader should say it. */
const spoken = (event: ProfileNotification) => event.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/** The alert for one of the dashboard's events. */
export const AlertButton = observer(({ event, type }: Props) => (
  <ReminderButton
    reminders={the("OwnStatusController").alerts.reminders}
    subject={profileNotifications[event]}
    name={spoken(event)}
    kind={type}
    worded={type !== undefined}
  />
));
