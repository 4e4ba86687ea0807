import { mdiBellOffOutline, mdiClose, mdiPencilOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type Ref, useEffect, useRef } from "react";
import { the } from "../../config/registry.ts";
import type { NotificationAction, ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import type { ChatReply } from "../../providers/chat/chat_replies.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { formatLateness } from "../../services/late_notifications.ts";
import { getTimeParts } from "../../services/time_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ColoredLabel } from "../common/badge.tsx";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { Sheet } from "../common/sheet.tsx";
import { EmptyMessage } from "../common/status_messages.tsx";
import { closeToastsWithTimeLimit } from "../common/toasts.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { DeviceNotificationsRow } from "./device_notifications_row.tsx";
import { LiveNotificationText } from "./live_notification_text.tsx";
import { getNotificationIconSvgPathData } from "./notification_icons.ts";
import "./notifications.css";

/** The app's list of received notifications. */
export const NotificationSheet = observer(() => {
  const tray = the("NotificationTray");
  const { notifications, isTrayOpen } = tray;
  const { waitingDrafts } = the("ChatReplies");
  // Closes toasts, which would cover the notifications and mostly repeat them. Toasts without a time limit stay, for
  // example about a message that couldn't be sent.
  useEffect(() => {
    if (isTrayOpen) closeToastsWithTimeLimit();
  }, [isTrayOpen]);
  return (
    <Sheet isAboveDialogs open={isTrayOpen} onClose={tray.closeTray} accessibleName="Notifications">
      <div className="k-line" style={{ padding: "0 12px", minHeight: 48 }}>
        <h2 className="k-grow" style={{ fontSize: "1rem" }}>
          Notifications
        </h2>
        {notifications.some(({ ongoing }) => !ongoing) && (
          <Button onClick={() => unawaited(tray.dismissAll(), "notifications")}>Dismiss all</Button>
        )}
      </div>
      {notifications.length + waitingDrafts.length === 0 ? (
        <EmptyMessage icon={mdiBellOffOutline} text="No notifications are waiting for you" />
      ) : (
        <ul className="k-tray" {...getLayoutPartAttribute("scroller")}>
          {waitingDrafts.map((draft) => (
            <ReplyDraftItem key={draft.channelUrl} draft={draft} />
          ))}
          {notifications.map((one) => (
            <NotificationItem key={`${one.purpose} ${one.id}`} notification={one} />
          ))}
        </ul>
      )}
      <DeviceNotificationsRow isHiddenWhenOn />
    </Sheet>
  );
});

/** A reply that the user has begun and not sent. A tap lets them go on writing. */
const ReplyDraftItem = ({ draft }: { draft: ChatReply }) => {
  const { channelUrl, title, replyText } = draft;
  const { openReply, deleteReplyText } = the("ChatReplies");
  return (
    <li style={{ display: "flex" }} {...getLayoutPartAttribute("movingItem")}>
      <button type="button" className="k-tap k-notice" onClick={() => unawaited(openReply(channelUrl, draft), "reply")}>
        <span className="k-subject">
          <Icon path={mdiPencilOutline} />
        </span>
        <span className="k-grow">
          <b>Your reply to {title}</b>
          <span className="k-clamp">{replyText}</span>
          <span className="k-t12 k-quiet">Draft</span>
        </span>
      </button>
      <IconButton
        icon={mdiClose}
        label={`Delete your reply to ${title}`}
        className="k-quiet"
        onTap={() => deleteReplyText(channelUrl)}
      />
    </li>
  );
};

const seenCheckIntervalMs = 250;

/**
 * Marks a notification as seen once the end of its text is on the screen, with nothing in front of it. Only seen
 * notifications are removed when the user returns to the app. Returns the ref for the element with the text.
 */
function useSeenMark(notification: ShownNotification): Ref<HTMLSpanElement> {
  const tray = the("NotificationTray");
  const textRef = useRef<HTMLSpanElement>(null);
  const isSeen = tray.isSeen(notification);
  useEffect(() => {
    if (isSeen) return;
    const markIfVisible = () => {
      const { left, bottom } = textRef.current!.getBoundingClientRect();
      const frontElement = document.elementFromPoint(left + 4, bottom - 4);
      if (!document.hidden && textRef.current!.contains(frontElement))
        unawaited(tray.markAsSeen(notification), "seen notification");
    };
    const timer = setInterval(markIfVisible, seenCheckIntervalMs);
    return () => clearInterval(timer);
  }, [isSeen, notification, tray]);
  return textRef;
}

const NotificationItem = observer(({ notification }: { notification: ShownNotification }) => {
  const tray = the("NotificationTray");
  const { purpose, id, title, body, lateMs, shownAt, ongoing, live, icon, color, actions = [] } = notification;
  const shownTimeText = useClockValue(() => formatShownTime(shownAt));
  const textRef = useSeenMark(notification);
  const runAction = (action: NotificationAction) =>
    unawaited(
      action.inputLabel
        ? tray.openReply(notification)
        : platform().notifications.emitResponse({ purpose, id, actionId: action.id }),
      "notification",
    );
  return (
    <li {...getLayoutPartAttribute("movingItem")}>
      <div style={{ display: "flex" }}>
        <button
          type="button"
          className="k-tap k-notice"
          onClick={() => unawaited(tray.openNotification(notification), "notification")}
        >
          <span className="k-subject" style={color === undefined ? undefined : { borderColor: toCssColor(color) }}>
            <Icon path={getNotificationIconSvgPathData(icon)} />
          </span>
          <span ref={textRef} className="k-grow">
            <b>{title || "Zendra Kuvo"}</b>
            {live ? (
              <LiveNotificationText body={body} flightOrRace={live} />
            ) : (
              <>
                {body.trim() && <span className="k-words">{body}</span>}
                <span className="k-line k-t12 k-quiet">
                  {shownTimeText}
                  {lateMs > 0 && <ColoredLabel tone="orange">{formatLateness(notification)}</ColoredLabel>}
                </span>
              </>
            )}
          </span>
        </button>
        {(!ongoing || live) && (
          <IconButton
            icon={mdiClose}
            label={`Dismiss ${title}`}
            className="k-quiet"
            onTap={() => unawaited(tray.dismissNotification(notification), "notification")}
          />
        )}
      </div>
      {actions.length > 0 && (
        <div style={{ paddingLeft: 40 }}>
          {actions.map((action) => (
            <Button key={action.id} onClick={() => runAction(action)}>
              {action.title}
            </Button>
          ))}
        </div>
      )}
    </li>
  );
});

/** Formats a time as "14:05 LT", with its date unless that is today. */
function formatShownTime(ms: number): string {
  const { currentTimeZone } = the("SettingsProvider");
  const timeFormatter = createFormatterForGivenTime(ms);
  const getCalendarDay = (date: Date) => getTimeParts(date, currentTimeZone).calendarDay;
  return getCalendarDay(new Date(ms)) === getCalendarDay(clock.date())
    ? timeFormatter.formatHour
    : timeFormatter.formatHourAndDayMonth;
}
