import type { Alarm, Notification } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { clearFcmInbox } from "./background_push.ts";

/** Cancels the notifications and alarms of the previous player after another player has signed in. */
export async function cancelAlertsOfOtherPlayers(player: number) {
  const { notifications, alarms } = platform();
  const isOfOtherPlayer = ({ reminder }: Notification | Alarm) => reminder?.player !== player;
  const notificationsToCancel = [...(await notifications.pending()), ...(await notifications.shown())].filter(
    isOfOtherPlayer,
  );
  await Promise.all([
    ...notificationsToCancel.map(({ purpose, id }) => notifications.cancel(purpose, id)),
    ...(await alarms.pending()).filter(isOfOtherPlayer).map(({ id }) => alarms.cancel(id)),
    clearFcmInbox(),
  ]);
}
