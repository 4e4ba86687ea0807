import { mdiBellOffOutline, mdiClose, mdiSend } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type FormEvent, useEffect, useLayoutEffect, useRef } from "react";
import { the } from "../../config/registry.ts";
import { findReplyAction, type NotificationAction, type ShownNotification } from "../../platform/notifications.ts";
import { getNotificationTag } from "../../platform/web_notification.ts";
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
  const { visibleNotifications, isTrayOpen } = tray;
  // Closes toasts, which would cover the notifications and mostly repeat them. Toasts without a time limit stay, for
  // example about a message that couldn't be sent.
  useEffect(() => {
    if (isTrayOpen) closeToastsWithTimeLimit();
  }, [isTrayOpen]);
  return (
    <Sheet
      isAboveDialogs
      open={isTrayOpen}
      onClose={tray.closeTray}
      // Keeps the height while the user types a reply, as notifications that arrive below would push the field up.
      height={tray.isReplyFieldOpen ? "90%" : undefined}
      accessibleName="Notifications"
    >
      <div className="k-line" style={{ padding: "0 12px", minHeight: 48 }}>
        <h2 className="k-grow" style={{ fontSize: "1rem" }}>
          Notifications
        </h2>
        {tray.bulkDismissibleNotifications.length > 0 && (
          <Button onClick={() => unawaited(tray.dismissAll(), "notifications")}>Dismiss all</Button>
        )}
      </div>
      {visibleNotifications.length === 0 ? (
        <EmptyMessage icon={mdiBellOffOutline} text="No notifications are waiting for you" />
      ) : (
        <ul className="k-tray" {...getLayoutPartAttribute("scroller")}>
          {visibleNotifications.map((one) => (
            <NotificationItem key={`${one.purpose} ${one.id}`} notification={one} />
          ))}
        </ul>
      )}
      <DeviceNotificationsRow isHiddenWhenOn />
    </Sheet>
  );
});

const NotificationItem = observer(({ notification }: { notification: ShownNotification }) => {
  const tray = the("NotificationTray");
  const replyAction = tray.getReplyText(notification) === undefined ? undefined : findReplyAction(notification);
  const { title, body, lateMs, shownAt, ongoing, live, icon, color, actions = [] } = notification;
  const shownTimeText = useClockValue(() => formatShownTime(shownAt));
  const runAction = (action: NotificationAction) =>
    unawaited(
      action.inputLabel ? tray.openReplyField(notification) : tray.runNotificationAction(notification, action.id),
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
          <span className="k-grow">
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
      {replyAction && <ReplyForm notification={notification} action={replyAction} />}
    </li>
  );
});

interface ReplyFormProps {
  notification: ShownNotification;
  action: NotificationAction;
}

const ReplyForm = observer(({ notification, action }: ReplyFormProps) => {
  const tray = the("NotificationTray");
  const { replyFieldToFocus } = tray;
  const text = tray.getReplyText(notification) ?? "";
  const tag = getNotificationTag(notification);
  const fieldRef = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (replyFieldToFocus?.notificationTag === tag) fieldRef.current?.focus();
  }, [replyFieldToFocus, tag]);
  const sendReply = (event: FormEvent) => {
    event.preventDefault();
    if (text.trim() !== "") unawaited(tray.runNotificationAction(notification, action.id, text), "reply");
  };
  return (
    <form onSubmit={sendReply}>
      <input
        ref={fieldRef}
        value={text}
        data-unsent={false}
        placeholder={action.inputLabel}
        aria-label={action.inputLabel}
        onChange={(event) => tray.setReplyText(notification, event.target.value)}
      />
      <button type="submit" className="k-tap k-ib" aria-label="Send" disabled={text.trim() === ""}>
        <Icon path={mdiSend} />
      </button>
    </form>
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
