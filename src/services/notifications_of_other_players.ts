import type { Alarm, Notification } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { deletePendingStockAlerts } from "./background_push.ts";

/**
 * Cancels all notifications and alarms that don't belong to a reminder of the signed-in player. Also deletes the stock
 * alerts that arrived while the app was closed.
 */
export async function cancelAllExceptRemindersSetByPlayer(signedInPlayerId: number) {
  const { notifications, alarms } = platform();
  const isOfOtherPlayer = ({ reminder }: Notification | Alarm) => reminder?.player !== signedInPlayerId;
  const notificationsToCancel = [
    ...(await notifications.getScheduledNotifications()),
    ...(await notifications.getShownNotifications()),
  ].filter(isOfOtherPlayer);
  await Promise.all([
    ...notificationsToCancel.map(({ purpose, id }) => notifications.cancel(purpose, id)),
    ...(await alarms.getScheduledAlarms()).filter(isOfOtherPlayer).map(({ id }) => alarms.cancelAlarm(id)),
    deletePendingStockAlerts(),
  ]);
}
