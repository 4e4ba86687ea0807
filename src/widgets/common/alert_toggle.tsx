import { mdiBell, mdiBellOutline, mdiChat, mdiChatOutline, mdiTimer, mdiTimerOutline } from "@mdi/js";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { Icon } from "./icon.tsx";

const looks: Record<NotificationType, [off: string, on: string, word: string]> = {
  notification: [mdiChatOutline, mdiChat, "Notification"],
  alarm: [mdiBellOutline, mdiBell, "Alarm"],
  timer: [mdiTimerOutline, mdiTimer, "Timer"],
};

interface Props {
  kind: NotificationType;
  isSet: boolean;
  /** What it does, in words. */
  label: string;
  /** Its kind, or this text, stands below the icon. */
  worded?: boolean | string;
  onTap(): void;
}

/** Sets or cancels the player's alert to something that is coming. */
export function AlertToggle({ kind, isSet, label, worded, onTap }: Props) {
  const [off, on, word] = looks[kind];
  return (
    <button
      type="button"
      className={`k-tap k-alert ${worded ? "k-worded" : ""}`}
      aria-label={label}
      title={label}
      aria-pressed={isSet}
      onClick={onTap}
    >
      <Icon path={isSet ? on : off} />
      {worded && <span aria-hidden="true">{worded === true ? word : worded}</span>}
    </button>
  );
}
