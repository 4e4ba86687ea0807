import { observer } from "mobx-react-lite";
import type { Reminders } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AlertToggle } from "../common/alert_toggle.tsx";
import { useClockValue } from "../common/use_clock_value.ts";

interface Props {
  reminders: Reminders;
  /** Id of the event in the reminders: the number of an event or the id of a player. */
  subject: number;
  /** Name of the event in the button's label. */
  name: string;
  /** Kind of the alert. Absent: the kind that the user has chosen in the settings. */
  kind?: NotificationType;
  /** Whether the kind of alert stands below the icon. */
  worded?: boolean;
}

/** Sets or cancels the reminder for an event. Hidden when the event is over or its time is unknown. */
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
