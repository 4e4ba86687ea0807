import { observer } from "mobx-react-lite";
import type { Reminders } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AlertToggle } from "../common/alert_toggle.tsx";
import { useClockValue } from "../common/use_clock_value.ts";

interface Props {
  reminders: Reminders;
  /** An event's number or a player's id, as the reminders know it. */
  subject: number;
  /** What the event is called in the button's label. */
  name: string;
  /** In place of the player's choice. */
  kind?: NotificationType;
  /** The kind stands below the icon. */
  worded?: boolean;
}

/** Sets or cancels the reminder of an event; nothing when there is nothing to be reminded of. */
export const ReminderButton = observer(({ reminders, subject, name, kind, worded }: Props) => {
  const isAhead = useClockValue((now) => (reminders.getEventTime(subject) ?? 0) > now);
  if (!isAhead) return null;
  const shown = kind ?? reminders.kindOf(subject);
  return (
    <AlertToggle
      kind={shown}
      isSet={reminders.isSet(subject, kind)}
      label={`Tap to activate ${shown} ${name}`}
      caption={worded}
      onTap={() => unawaited(reminders.toggle(subject, kind), "reminder")}
    />
  );
});
