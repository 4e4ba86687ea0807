import type { Alarm, Notification } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { deletePendingStockAlerts } from "./background_push.ts";

/** Cancels the notifications and alarms of all other players, e.g. after another player has signed in. */
export async function cancelAlertsOfOtherPlayers(signedInPlayerId: number) {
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
