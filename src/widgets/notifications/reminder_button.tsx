import { mdiBellOutline, mdiChatOutline, mdiTimerOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { Reminders } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";

const icons: Record<NotificationType, string> = {
  notification: mdiChatOutline,
  alarm: mdiBellOutline,
  timer: mdiTimerOutline,
};

interface Props {
  reminders: Reminders;
  /** An event's number or a player's id, as the reminders know it. */
  subject: number;
  /** What the event is called in the button's label. */
  name: string;
  /** In place of the player's choice. */
  kind?: NotificationType;
  className?: string;
}

/** Sets or cancels the reminder of an event; nothing when there is nothing to be reminded of. */
export const ReminderButton = observer(({ reminders, subject, name, kind, className }: Props) => {
  if (reminders.due(subject) === null) return null;
  const shown = kind ?? reminders.kind(subject);
  const isSet = reminders.isSet(subject, kind);
  return (
    <IconButton
      small={!className}
      path={icons[shown]}
      label={`Tap to activate ${shown} ${name}`}
      pressed={isSet}
      className={`${className ?? ""} ${isSet ? "k-green" : ""}`}
      onTap={() => unawaited(reminders.toggle(subject, kind), "reminder")}
    />
  );
});
