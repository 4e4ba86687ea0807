import { find } from "../../config/registry.ts";
import { isConnectedState } from "../../platform/host_connection.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { isHostConnected } from "../../services/is_host_connected.ts";
import { showToastSurvivingReload } from "../../services/reload_client.ts";
import { UnsentChanges } from "../../services/unsent_changes.ts";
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

export const noHostResponseMessage = "your computer doesn't answer";

export function describeHostError(error: unknown): string {
  if (hasErrorKind(error, "gone")) return "the app was started anew meanwhile. Please try again";
  return hasErrorKind(error, "timeout") ? noHostResponseMessage : errorText(error);
}

/** How often this client has connected to the host. Tells a new connection from the one that a change was sent by. */
let connectionNumber = 0;

/**
 * Sets or cancels a reminder on the host after the user's tap. A toast tells the outcome, unless `isStillSet` resolves to
 * false by then. The browser keeps the change until the host has responded: if the connection or this client ends first,
 * the change is sent after the next connect.
 */
export async function changeHostReminder(
  change: Omit<QueuedReminderChange, "isSent">,
  isStillSet?: () => Promise<boolean>,
) {
  for (const earlierChange of reminderQueue.getAll())
    if (getHostReminderKey(earlierChange.made) === getHostReminderKey(change.made)) reminderQueue.remove(earlierChange);
  const queuedChange = { ...change, isSent: isHostConnected() };
  reminderQueue.add(queuedChange);
  if (queuedChange.isSent) return sendQueuedReminderChange(queuedChange, isStillSet);
  const { name, isWanted } = change;
  const text = `${name} will be ${isWanted ? "set" : "cancelled"} once your computer answers`;
  showToast({ text, subject: name, seconds: 5 });
}

/** Sends the queued reminders whenever the connection to the host opens, including those of earlier clients. */
export function sendQueuedRemindersOnConnect() {
  find("HostConnection")?.stateStream.listenWithCurrentValue((state) => {
    if (!isConnectedState(state)) return;
    connectionNumber++;
    for (const queuedChange of reminderQueue.getAll())
      unawaited(sendQueuedReminderChange(queuedChange), "queued reminder");
  });
}

async function sendQueuedReminderChange(queuedChange: QueuedReminderChange, isStillSet?: () => Promise<boolean>) {
  const { name, made, isWanted, isSent } = queuedChange;
  const time = createFormatterForGivenTime(made.at).formatHourWithDaysElapsed();
  const isTooLate = isWanted && made.at <= clock.now();
  const usedConnectionNumber = connectionNumber;
  let errorReason = isTooLate ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (!isTooLate) await applyReminderChangeOnHost(queuedChange);
  } catch (error) {
    errorReason = describeHostError(error);
  }
  // The connection was lost meanwhile. The change stays queued, and the call after the next connect tells the outcome.
  if (!isHostConnected() || connectionNumber !== usedConnectionNumber) return;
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
      isStillSet,
    );
}
