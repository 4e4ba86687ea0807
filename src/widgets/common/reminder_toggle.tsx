import { mdiBell, mdiBellOutline, mdiChat, mdiChatOutline, mdiTimer, mdiTimerOutline } from "@mdi/js";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { Icon } from "./icon.tsx";

const iconsAndNameByType: Record<NotificationType, [offIcon: string, onIcon: string, name: string]> = {
  notification: [mdiChatOutline, mdiChat, "Notification"],
  alarm: [mdiBellOutline, mdiBell, "Alarm"],
  timer: [mdiTimerOutline, mdiTimer, "Timer"],
};

interface Props {
  notificationType: NotificationType;
  isSet: boolean;
  /** Accessible label and tooltip. */
  accessibleName: string;
  /** Whether the notification type, such as "Alarm", stands below the icon. A string is shown instead of the type. */
  caption?: boolean | string;
  onTap(): void;
}

/** Toggle button that sets or cancels the user's reminder for an event. */
export function ReminderToggle({ notificationType, isSet, accessibleName, caption, onTap }: Props) {
  const [offIcon, onIcon, typeName] = iconsAndNameByType[notificationType];
  return (
    <button
      type="button"
      className={`k-tap k-alert ${caption ? "k-worded" : ""}`}
      aria-label={accessibleName}
      title={accessibleName}
      aria-pressed={isSet}
      onClick={onTap}
    >
      <Icon path={isSet ? onIcon : offIcon} />
      {caption && <span aria-hidden="true">{caption === true ? typeName : caption}</span>}
    </button>
  );
}
