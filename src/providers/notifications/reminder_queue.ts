import { find } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { showToastSurvivingReload } from "../../services/reload_client.ts";
import { throwOrWaitForReconnect, UnsentChanges } from "../../services/unsent_changes.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createFormatterForGivenTime } from "../create_formatter_for_time.ts";
import { showAlertWasSetToast } from "./alert_toasts.ts";

/** A reminder in the form in which the host stores it. */
export type HostReminder = ScheduledNotification | Alarm;

/** A reminder to set or cancel on the host. Kept in the browser until the host has responded. */
interface QueuedReminderChange {
  /** Name for toasts, e.g. "Energy notification". */
  name: string;
  /** The reminder as the host stores it. */
  made: HostReminder;
  /** Whether to set the reminder (true) or to cancel it (false). */
  isWanted: boolean;
  /** Whether the change was sent to the host. If the client has ended before the response, it may be done. */
  isSent?: boolean;
}

const reminderQueue = new UnsentChanges<QueuedReminderChange>("kuvo_heldReminders");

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

/** Removes earlier changes of the same reminder from the queue. */
function removeReplacedChanges({ made }: QueuedReminderChange) {
  for (const earlierChange of reminderQueue.getAll())
    if (getHostReminderKey(earlierChange.made) === getHostReminderKey(made)) reminderQueue.remove(earlierChange);
}

/**
 * Sets or cancels a reminder on the host, again after each loss of the connection. Keeps it in the queue until the host has
 * responded, so that this browser's next client sends it again if this one ends first.
 */
export function sendReminderChangeSurvivingReload(change: QueuedReminderChange): Promise<void> {
  const send = (): Promise<void> =>
    applyReminderChangeOnHost(change).catch((error) => throwOrWaitForReconnect(error).then(send));
  removeReplacedChanges(change);
  return reminderQueue.keepUntilSettled({ ...change, isSent: true }, send());
}

/**
 * Queues a reminder that the user sets or cancels while the connection to the host is lost, and tells the user so by a
 * toast. The queue survives the end of the client.
 */
export function queueReminderChangeWithToast(queuedChange: QueuedReminderChange) {
  removeReplacedChanges(queuedChange);
  reminderQueue.add(queuedChange);
  const actionText = queuedChange.isWanted ? "set" : "cancelled";
  showToast({
    text: `${queuedChange.name} will be ${actionText} once your computer answers`,
    subject: queuedChange.name,
    seconds: 5,
  });
}

/** Sends the queued reminders whenever the connection to the host opens, including those of earlier clients. */
export function sendQueuedRemindersOnConnect() {
  find("HostConnection")?.stateStream.listenWithCurrentValue((state) => {
    if (state === "open" || state === "restarted")
      for (const queuedChange of reminderQueue.getAll())
        unawaited(sendQueuedReminderChange(queuedChange), "queued reminder");
  });
}

async function sendQueuedReminderChange(queuedChange: QueuedReminderChange) {
  const { name, made, isWanted, isSent } = queuedChange;
  const time = createFormatterForGivenTime(made.at).formatHourWithDaysElapsed();
  const isTooLate = isWanted && made.at <= clock.now();
  let errorReason = isTooLate ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (!isTooLate) await applyReminderChangeOnHost(queuedChange);
  } catch (error) {
    // Keeps the reminder queued if the connection is lost again.
    if (hasErrorKind(error, "timeout") || hasErrorKind(error, "gone")) return;
    errorReason = errorText(error);
  }
  // Removes the reminder only after the response, because the client may close before that.
  reminderQueue.remove(queuedChange);
  const createToast = (text: string, color: number) => ({ text: `${name} ${text}`, subject: name, color, seconds: 6 });
  const failure = isTooLate && isSent ? "may not have been set" : `not ${isWanted ? "set" : "cancelled"}`;
  if (errorReason !== null) showToastSurvivingReload(createToast(`${failure}: ${errorReason}`, toastPalette.red));
  else if (!isWanted) showToastSurvivingReload(createToast("cancelled!", toastPalette.orange));
  else
    showAlertWasSetToast(
      "kind" in made ? made.kind : "notification",
      createToast(`set for ${time}`, toastPalette.green),
    );
}
