import type { ShownNotification } from "../platform/notifications.ts";
import { formatCountWithUnit } from "../utils/numbers.ts";

/** Formats the delay of a notification: "2 hours late". */
export function formatLateness({ lateMs }: Pick<ShownNotification, "lateMs">): string {
  const minutes = Math.floor(lateMs / 60_000);
  if (minutes < 1) return "Late";
  return `${minutes < 60 ? formatCountWithUnit(minutes, "minute") : formatCountWithUnit(Math.floor(minutes / 60), "hour")} late`;
}

/**
 * Returns the notification's text with its delay in front. A text such as "about to land" would be wrong hours later.
 */
export function prefixBodyWithLateness(notification: Pick<ShownNotification, "lateMs" | "body">): string {
  const { lateMs, body } = notification;
  if (!lateMs) return body;
  return body.trim() ? `${formatLateness(notification)}: ${body}` : formatLateness(notification);
}
