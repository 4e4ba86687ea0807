import { find, the } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { createTabValue } from "../../utils/tab_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createTimeFormatter } from "../create_time_formatter.ts";
import { showAlertSetToast } from "./alert_toasts.ts";

/** A reminder in the form in which the host stores it. */
export type HostReminder = ScheduledNotification | Alarm;

/** A reminder to set or cancel on the host. Kept in the browser's session storage until the host has confirmed it. */
interface QueuedReminder {
  /** Name for toasts, e.g. "Energy notification". */
  name: string;
  /** The reminder as the host stores it. */
  made: HostReminder;
  /** Whether to set the reminder (true) or to cancel it (false). */
  isWanted: boolean;
}

const queue = createTabValue<QueuedReminder[]>("kuvo_heldReminders");
const getQueuedReminders = () => queue.get() ?? [];

const getReminderKey = (reminder: HostReminder) =>
  "kind" in reminder ? reminder.id : `${reminder.purpose} ${reminder.id}`;

export const setReminder = (reminder: HostReminder) =>
  "kind" in reminder ? platform().alarms.set(reminder) : platform().notifications.schedule(reminder);

const cancelReminder = (reminder: HostReminder) =>
  "kind" in reminder
    ? platform().alarms.cancel(reminder.id)
    : platform().notifications.cancel(reminder.purpose, reminder.id);

const applyReminder = ({ made, isWanted }: QueuedReminder) => (isWanted ? setReminder(made) : cancelReminder(made));

function addToQueue(queued: QueuedReminder) {
  queue.set([
    ...getQueuedReminders().filter(({ made }) => getReminderKey(made) !== getReminderKey(queued.made)),
    queued,
  ]);
}

/** Removes a reminder from the queue, unless the user has changed it since. */
function removeFromQueue(queued: QueuedReminder) {
  const queuedJson = JSON.stringify(queued);
  queue.set(getQueuedReminders().filter((other) => JSON.stringify(other) !== queuedJson));
}

/**
 * Sends a reminder to the host. Keeps it in the queue until the host has confirmed it, so that it is sent again after a
 * reload if the client closes first.
 */
export async function sendReminder(queued: QueuedReminder) {
  addToQueue(queued);
  try {
    await applyReminder(queued);
  } finally {
    removeFromQueue(queued);
  }
}

/** Returns whether the connection to the host is lost. */
export const isConnectionLost = () => find("HostConnection")?.state.value === "lost";

/**
 * Queues a reminder that the user sets or cancels while the connection to the host is lost. The queue survives a
 * reload.
 */
export function queueReminder(queued: QueuedReminder) {
  addToQueue(queued);
  const actionText = queued.isWanted ? "set" : "cancelled";
  showToast({
    text: `${queued.name} will be ${actionText} once your computer answers`,
    subject: queued.name,
    seconds: 5,
  });
}

/** Sends the queued reminders whenever the connection to the host opens, including those from before a reload. */
export function startSendingQueuedReminders() {
  find("HostConnection")?.state.listen((state) => {
    if (state === "open" || state === "restarted")
      for (const queued of getQueuedReminders()) unawaited(sendQueuedReminder(queued), "queued reminder");
  });
}

async function sendQueuedReminder(queued: QueuedReminder) {
  const { name, made, isWanted } = queued;
  const belongsToUser = made.reminder?.player === the("UserController").playerId;
  const time = createTimeFormatter(made.at).formatHourWithDaysElapsed();
  let errorReason = isWanted && made.at <= clock.now() ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (belongsToUser && errorReason === null) await applyReminder(queued);
  } catch (error) {
    // The connection is lost again, so the reminder stays queued.
    if (isFailure(error, "timeout") || isFailure(error, "gone")) return;
    errorReason = errorText(error);
  }
  // Removed only after the response, because the client may close before that.
  removeFromQueue(queued);
  if (!belongsToUser) return;
  const createToast = (text: string, color: number) => ({ text: `${name} ${text}`, subject: name, color, seconds: 6 });
  if (errorReason !== null)
    showToast(createToast(`not ${isWanted ? "set" : "cancelled"}: ${errorReason}`, toastColors.red));
  else if (!isWanted) showToast(createToast("cancelled!", toastColors.orange));
  else
    showAlertSetToast("kind" in made ? made.kind : "notification", createToast(`set for ${time}`, toastColors.green));
}
