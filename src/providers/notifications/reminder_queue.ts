import { find, the } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { createTabValue } from "../../utils/tab_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { playerTime } from "../player_time.ts";
import { showAlertSetToast } from "./alert_toasts.ts";

/** A reminder in the form in which the host stores it. */
export type HostReminder = ScheduledNotification | Alarm;

/** A reminder to set or cancel on the host. Kept in the browser's session storage until the host has confirmed it. */
interface QueuedReminder {
  /** Name for toasts, e.g. "Energy notification". */
  name: string;
  /** The reminder as the host stores it. */
  made: HostReminder;
  /** False: the player has cancelled it. */
  isWanted: boolean;
}

const queue = createTabValue<QueuedReminder[]>("kuvo_heldReminders");
const getQueuedReminders = () => queue.get() ?? [];

const reminderKeyOf = (made: HostReminder) => ("kind" in made ? made.id : `${made.purpose} ${made.id}`);

export const setReminder = (made: HostReminder) =>
  "kind" in made ? platform().alarms.set(made) : platform().notifications.schedule(made);

const cancelReminder = (made: HostReminder) =>
  "kind" in made ? platform().alarms.cancel(made.id) : platform().notifications.cancel(made.purpose, made.id);

const applyReminder = ({ made, isWanted }: QueuedReminder) => (isWanted ? setReminder(made) : cancelReminder(made));

function addToQueue(one: QueuedReminder) {
  queue.set([...getQueuedReminders().filter(({ made }) => reminderKeyOf(made) !== reminderKeyOf(one.made)), one]);
}

/** Removes a reminder from the queue, unless the user has changed it since. */
function removeFromQueue(one: QueuedReminder) {
  const done = JSON.stringify(one);
  queue.set(getQueuedReminders().filter((other) => JSON.stringify(other) !== done));
}

/**
 * Sends a reminder to the host. Keeps it in the queue until the host has confirmed it, so that the next page can send
 * it again if this page ends first.
 */
export async function sendReminder(one: QueuedReminder) {
  addToQueue(one);
  try {
    await applyReminder(one);
  } finally {
    removeFromQueue(one);
  }
}

/** Returns whether the connection to the host is lost. */
export const isConnectionLost = () => find("PageLink")?.state.value === "lost";

/**
 * Queues a reminder that the user sets or cancels while the connection to the host is lost. After a reload, the next
 * page sends it.
 */
export function queueReminder(one: QueuedReminder) {
  addToQueue(one);
  const deed = one.isWanted ? "set" : "cancelled";
  showToast({ text: `${one.name} will be ${deed} once your computer answers`, subject: one.name, seconds: 5 });
}

/** Sends the queued reminders whenever the connection to the host opens, including those from before a reload. */
export function startSendingQueuedReminders() {
  find("PageLink")?.state.listen((state) => {
    if (state === "open" || state === "restarted")
      for (const one of getQueuedReminders()) unawaited(sendQueuedReminder(one), "held reminder");
  });
}

async function sendQueuedReminder(one: QueuedReminder) {
  const { name, made, isWanted } = one;
  const isOurs = made.reminder?.player === the("UserController").playerId;
  const time = playerTime(made.at).formatHourWithDaysElapsed();
  let fault = isWanted && made.at <= clock.now() ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (isOurs && fault === null) await applyReminder(one);
  } catch (error) {
    // The connection is lost again, so the reminder stays queued.
    if (isFailure(error, "timeout") || isFailure(error, "gone")) return;
    fault = errorText(error);
  }
  // Removed only after the response, because the page may end before that.
  removeFromQueue(one);
  if (!isOurs) return;
  const say = (text: string, color: number) => ({ text: `${name} ${text}`, about: name, color, seconds: 6 });
  if (fault !== null) showToast(say(`not ${isWanted ? "set" : "cancelled"}: ${fault}`, toastColors.red));
  else if (!isWanted) showToast(say("cancelled!", toastColors.orange));
  else showAlertSetToast("kind" in made ? made.kind : "notification", say(`set for ${time}`, toastColors.green));
}
