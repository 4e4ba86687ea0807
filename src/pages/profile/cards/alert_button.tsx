import { mdiBellOutline, mdiChatOutline, mdiTimerOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import type { NotificationType, ProfileNotification } from "../profile_notification.ts";
import type { CardProps } from "./card_props.ts";

const icons: Record<NotificationType, string> = {
  notification: mdiChatOutline,
  alarm: mdiBellOutline,
  timer: mdiTimerOutline,
};

interface Props extends CardProps {
  event: ProfileNotification;
  /** In place of the player's choice for that event. */
  type?: NotificationType;
  className?: string;
}

/** Sets or cancels the alert for the event; nothing when there is nothing to be alerted to. */
export const AlertButton = observer(({ page, event, type = page.alerts.types[event], className }: Props) => {
  const { alerts } = page;
  if (alerts.due(event) === null) return null;
  const isSet = alerts.isPending(event, type);
  return (
    <IconButton
      small={!className}
      path={icons[type]}
      label={`Tap to activate ${type} ${event}`}
      pressed={isSet}
      className={`${className ?? ""} ${isSet ? "k-green" : ""}`}
      onTap={() => unawaited(alerts.toggle(event, type), "alert")}
    />
  );
});
