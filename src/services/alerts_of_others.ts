import type { Alarm, Notification } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { forgetFcmInbox } from "./background_push.ts";

/** Another player has signed in: what a former one was told, or still waits for, is none of theirs. */
export async function forgetAlertsOfOthers(player: number) {
  const { notifications, alarms } = platform();
  const isOthers = ({ reminder }: Notification | Alarm) => reminder?.player !== player;
  const told = [...(await notifications.pending()), ...(await notifications.shown())].filter(isOthers);
  await Promise.all([
    ...told.map(({ purpose, id }) => notifications.cancel(purpose, id)),
    ...(await alarms.pending()).filter(isOthers).map(({ id }) => alarms.cancel(id)),
    forgetFcmInbox(),
  ]);
}
