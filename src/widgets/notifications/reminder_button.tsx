import { observer } from "mobx-react-lite";
import type { RemindersForEventKind } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ReminderToggle } from "../common/reminder_toggle.tsx";
import { useClockValue } from "../common/use_clock_value.ts";

interface Props {
  reminders: RemindersForEventKind;
  /** Identifies the event among those of `reminders`: a number of its own, or the id of the player whom it concerns. */
  eventId: number;
  /** Name of the event in the button's label. */
  eventName: string;
  /** Type of the reminder. Absent: the type that the user has chosen in the settings. */
  notificationTypeOverride?: NotificationType;
  /** Whether the notification type stands below the icon. */
  hasCaption?: boolean;
}

/** Sets or cancels the reminder for an event. Hidden when the event is over or its time is unknown. */
export const ReminderButton = observer(
  ({ reminders, eventId, eventName, notificationTypeOverride, hasCaption }: Props) => {
    const canToggle = useClockValue((now) => reminders.canToggleReminder(eventId, now));
    if (!canToggle) return null;
    const notificationType = notificationTypeOverride ?? reminders.getCurrentOrPreferredNotificationType(eventId);
    return (
      <ReminderToggle
        notificationType={notificationType}
        isSet={reminders.isReminderSet(eventId, notificationTypeOverride)}
        accessibleName={`Tap to activate ${notificationType} ${eventName}`}
        caption={hasCaption}
        onTap={() => unawaited(reminders.toggleReminder(eventId, notificationTypeOverride), "reminder")}
      />
    );
  },
);
