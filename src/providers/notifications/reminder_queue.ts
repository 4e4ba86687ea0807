import { find, the } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { showToastSurvivingReload } from "../../services/reload_client.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createFormatterForGivenTime } from "../create_formatter_for_time.ts";
import { showAlertWasSetToast } from "./alert_toasts.ts";

/** A reminder in the form in which the host stores it. */
export type HostReminder = ScheduledNotification | Alarm;

/** A reminder to set or cancel on the host. Kept in the browser's session storage until the host has responded. */
interface QueuedReminderChange {
  /** Name for toasts, e.g. "Energy notification". */
  name: string;
  /** The reminder as the host stores it. */
  made: HostReminder;
  /** Whether to set the reminder (true) or to cancel it (false). */
  isWanted: boolean;
}

const reminderQueueInSessionStorage = createSessionStorageValue<QueuedReminderChange[]>("kuvo_heldReminders");
const getQueuedReminderChanges = () => reminderQueueInSessionStorage.get() ?? [];

const getHostReminderKey = (reminder: HostReminder) =>
  "kind" in reminder ? reminder.id : `${reminder.purpose} ${reminder.id}`;

export const setHostReminder = (reminder: HostReminder) =>
  "kind" in reminder ? platform().alarms.setAlarm(reminder) : platform().notifications.schedule(reminder);

const cancelHostReminder = (reminder: HostReminder) =>
  "kind" in reminder
    ? platform().alarms.cancelAlarm(reminder.id)
    : platform().notifications.cancel(reminder.purpose, reminder.id);

const applyReminderChangeOnHost = ({ made, isWanted }: QueuedReminderChange) =>
  isWanted ? setHostReminder(made) : cancelHostReminder(made);

function addChangeToQueue(queuedChange: QueuedReminderChange) {
  reminderQueueInSessionStorage.set([
    ...getQueuedReminderChanges().filter(
      ({ made }) => getHostReminderKey(made) !== getHostReminderKey(queuedChange.made),
    ),
    queuedChange,
  ]);
}

/** Removes a reminder from the queue, unless the user has changed it since. */
function removeChangeFromQueue(queuedChange: QueuedReminderChange) {
  const queuedJson = JSON.stringify(queuedChange);
  reminderQueueInSessionStorage.set(getQueuedReminderChanges().filter((other) => JSON.stringify(other) !== queuedJson));
}

/**
 * Sets or cancels a reminder on the host. Keeps it in the queue until the host has responded, so that it is sent again
 * after a reload if the client closes first.
 */
export async function sendReminderChangeSurvivingReload(queuedChange: QueuedReminderChange) {
  addChangeToQueue(queuedChange);
  try {
    await applyReminderChangeOnHost(queuedChange);
  } finally {
    removeChangeFromQueue(queuedChange);
  }
}

/** Returns whether the connection to the host is lost. */
export const isHostConnectionCurrentlyLost = () => find("HostConnection")?.stateStream.value === "lost";

/**
 * Queues a reminder that the user sets or cancels while the connection to the host is lost, and tells the user so by a
 * toast. The queue survives a reload.
 */
export function queueReminderChangeWithToast(queuedChange: QueuedReminderChange) {
  addChangeToQueue(queuedChange);
  const actionText = queuedChange.isWanted ? "set" : "cancelled";
  showToast({
    text: `${queuedChange.name} will be ${actionText} once your computer answers`,
    subject: queuedChange.name,
    seconds: 5,
  });
}

/** Sends the queued reminders whenever the connection to the host opens, including those from before a reload. */
export function sendQueuedRemindersOnConnect() {
  find("HostConnection")?.stateStream.listenWithCurrentValue((state) => {
    if (state === "open" || state === "restarted")
      for (const queuedChange of getQueuedReminderChanges())
        unawaited(sendQueuedReminderChange(queuedChange), "queued reminder");
  });
}

async function sendQueuedReminderChange(queuedChange: QueuedReminderChange) {
  const { name, made, isWanted } = queuedChange;
  const belongsToUser = made.reminder?.player === the("UserController").playerId;
  const time = createFormatterForGivenTime(made.at).formatHourWithDaysElapsed();
  let errorReason = isWanted && made.at <= clock.now() ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (belongsToUser && errorReason === null) await applyReminderChangeOnHost(queuedChange);
  } catch (error) {
    // Keeps the reminder queued if the connection is lost again.
    if (hasErrorKind(error, "timeout") || hasErrorKind(error, "gone")) return;
    errorReason = errorText(error);
  }
  // Removes the reminder only after the response, because the client may close before that.
  removeChangeFromQueue(queuedChange);
  if (!belongsToUser) return;
  const createToast = (text: string, color: number) => ({ text: `${name} ${text}`, subject: name, color, seconds: 6 });
  if (errorReason !== null)
    showToastSurvivingReload(createToast(`not ${isWanted ? "set" : "cancelled"}: ${errorReason}`, toastPalette.red));
  else if (!isWanted) showToastSurvivingReload(createToast("cancelled!", toastPalette.orange));
  else
    showAlertWasSetToast(
      "kind" in made ? made.kind : "notification",
      createToast(`set for ${time}`, toastPalette.green),
    );
}
