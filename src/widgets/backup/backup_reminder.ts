import { the } from "../../config/registry.ts";
import { DialogQueue } from "../../services/dialog_queue.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { errorText, log } from "../../utils/log.ts";

const weekSeconds = 604_800;
const dayMs = 86_400_000;
/** Minimum time since the last backup and since the last reminder. */
const minMsSinceBackupAndReminder = 90 * dayMs;

/** Returns the days since the last backup, or 0 if there is no backup. Null: no reminder is due. */
export async function getDaysSinceBackupIfReminderDue(): Promise<number | null> {
  const reminderShownAt = await prefs.getAutoBackupLastReminderShown();
  const backupCreatedAt = await prefs.getAutoBackupLastLocalCreated();
  if (reminderShownAt === 0 && backupCreatedAt === 0) {
    const appUseSeconds = await prefs.getStatsCumulatedAppUseSeconds();
    return appUseSeconds >= weekSeconds ? 0 : null;
  }
  const now = clock.now();
  if (now - Math.max(reminderShownAt, backupCreatedAt) < minMsSinceBackupAndReminder) return null;
  return backupCreatedAt > 0 ? Math.floor((now - backupCreatedAt) / dayMs) : 0;
}

export const storeReminderShownTime = () => prefs.setAutoBackupLastReminderShown(clock.now());

async function showReminder(days: number) {
  const reminderChoice = await the("Navigation").openDialog("BackupReminderDialog", { days });
  // Counts a dialog that was closed without a choice as "Not now".
  if (reminderChoice === undefined) await storeReminderShownTime();
}

/**
 * Shows the backup reminder if it is due, at most once after each start. Skipped right after an update, when other
 * dialogs appear.
 */
export async function enqueueBackupReminderIfDue() {
  try {
    if (currentRunInfo.appUpdatedThisRun || !the("UserController").isApiKeyValid) return;
    if (!the("SettingsProvider").autoBackupReminderEnabled) return;
    const days = await getDaysSinceBackupIfReminderDue();
    if (days !== null) DialogQueue.enqueue(() => showReminder(days), "Backup Reminder", 5);
  } catch (error) {
    log(`Error checking backup reminder: ${errorText(error)}`);
  }
}
