import { find, the } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createFormatterForSingleTime } from "../create_formatter_for_time.ts";
import { showAlertConfirmationToast } from "./alert_toasts.ts";

/** A reminder in the form in which the host stores it. */
export type HostReminder = ScheduledNotification | Alarm;

/** A reminder to set or cancel on the host. Kept in the browser's session storage until the host has responded. */
interface QueuedReminder {
  /** Name for toasts, e.g. "Energy notification". */
  name: string;
  /** The reminder as the host stores it. */
  made: HostReminder;
  /** Whether to set the reminder (true) or to cancel it (false). */
  isWanted: boolean;
}

const reminderQueueInSessionStorage = createSessionStorageValue<QueuedReminder[]>("kuvo_heldReminders");
const getQueuedReminders = () => reminderQueueInSessionStorage.get() ?? [];

const getHostReminderKey = (reminder: HostReminder) =>
  "kind" in reminder ? reminder.id : `${reminder.purpose} ${reminder.id}`;

export const setHostReminder = (reminder: HostReminder) =>
  "kind" in reminder ? platform().alarms.setAlarm(reminder) : platform().notifications.schedule(reminder);

const cancelHostReminder = (reminder: HostReminder) =>
  "kind" in reminder
    ? platform().alarms.cancelAlarm(reminder.id)
    : platform().notifications.cancel(reminder.purpose, reminder.id);

const setOrCancelReminder = ({ made, isWanted }: QueuedReminder) =>
  isWanted ? setHostReminder(made) : cancelHostReminder(made);

function addToQueue(queuedReminder: QueuedReminder) {
  reminderQueueInSessionStorage.set([
    ...getQueuedReminders().filter(({ made }) => getHostReminderKey(made) !== getHostReminderKey(queuedReminder.made)),
    queuedReminder,
  ]);
}

/** Removes a reminder from the queue, unless the user has changed it since. */
function removeFromQueue(queuedReminder: QueuedReminder) {
  const queuedJson = JSON.stringify(queuedReminder);
  reminderQueueInSessionStorage.set(getQueuedReminders().filter((other) => JSON.stringify(other) !== queuedJson));
}

/**
 * Sets or cancels a reminder on the host. Keeps it in the queue until the host has responded, so that it is sent again
 * after a reload if the client closes first.
 */
export async function sendReminderChangeNow(queuedReminder: QueuedReminder) {
  addToQueue(queuedReminder);
  try {
    await setOrCancelReminder(queuedReminder);
  } finally {
    removeFromQueue(queuedReminder);
  }
}

/** Returns whether the connection to the host is lost. */
export const isHostConnectionLost = () => find("HostConnection")?.state.value === "lost";

/**
 * Queues a reminder that the user sets or cancels while the connection to the host is lost, and tells the user so by a
 * toast. The queue survives a reload.
 */
export function queueReminderChangeWithToast(queuedReminder: QueuedReminder) {
  addToQueue(queuedReminder);
  const actionText = queuedReminder.isWanted ? "set" : "cancelled";
  showToast({
    text: `${queuedReminder.name} will be ${actionText} once your computer answers`,
    subject: queuedReminder.name,
    seconds: 5,
  });
}

/** Sends the queued reminders whenever the connection to the host opens, including those from before a reload. */
export function startSendingQueuedReminders() {
  find("HostConnection")?.state.listen((state) => {
    if (state === "open" || state === "restarted")
      for (const queuedReminder of getQueuedReminders())
        unawaited(sendQueuedReminder(queuedReminder), "queued reminder");
  });
}

async function sendQueuedReminder(queuedReminder: QueuedReminder) {
  const { name, made, isWanted } = queuedReminder;
  const belongsToUser = made.reminder?.player === the("UserController").playerId;
  const time = createFormatterForSingleTime(made.at).formatHourWithDaysElapsed();
  let errorReason = isWanted && made.at <= clock.now() ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (belongsToUser && errorReason === null) await setOrCancelReminder(queuedReminder);
  } catch (error) {
    // Keeps the reminder queued if the connection is lost again.
    if (hasErrorKind(error, "timeout") || hasErrorKind(error, "gone")) return;
    errorReason = errorText(error);
  }
  // Removes the reminder only after the response, because the client may close before that.
  removeFromQueue(queuedReminder);
  if (!belongsToUser) return;
  const createToast = (text: string, color: number) => ({ text: `${name} ${text}`, subject: name, color, seconds: 6 });
  if (errorReason !== null)
    showToast(createToast(`not ${isWanted ? "set" : "cancelled"}: ${errorReason}`, toastColors.red));
  else if (!isWanted) showToast(createToast("cancelled!", toastColors.orange));
  else
    showAlertConfirmationToast(
      "kind" in made ? made.kind : "notification",
      createToast(`set for ${time}`, toastColors.green),
    );
}
