/*
 * Offers to create a backup at once, to be reminded later or to turn reminders off. The outcome is
 * passed to `close`, and `showReminder` in `backup_reminder.ts` waits for it. That function stores
 * the reminder time itself if the result is undefined, so the paths here that close with true or
 * false have to take care of it themselves.
 */
import { mdiContentSaveOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";
import { BackupKeyField } from "./backup_key_field.tsx";
import { storeReminderShownTime } from "./backup_reminder.ts";
import {
  createAndSaveBackup,
  showBackupErrorToast,
  showBackupInfoToast,
  showBackupSuccessToast,
} from "./local_backup.ts";

/**
 * `getDaysSinceBackupIfReminderDue` gives 0 if there is no backup. With one, a due reminder means
 * at least 90 days, so the second text needs no singular form.
 */
const getReminderParagraphs = (days: number) =>
  days < 1
    ? [
        "We recommend creating a backup of your settings to avoid losing your data.",
        "This ensures you can restore your preferences if needed.",
      ]
    : [
        `It has been ${days} days since your last local backup.`,
        "We recommend creating a backup of your settings to avoid losing your data if you need to reinstall the app for some reason.",
      ];

/**
 * Reminds the user to create a backup. The dialog's result is true after a backup was created, and false for "Not now"
 * and "Disable reminders".
 */
export default function BackupReminderDialog({ days }: { days: number }) {
  const { close } = usePageHandle<"BackupReminderDialog">();
  const [key, setKey] = useState("");
  // While true, the three buttons are disabled and `onClose` does nothing, so the dialog remains
  // to show the outcome.
  const [isCreating, setIsCreating] = useState(false);

  const createReminderBackup = async () => {
    // A key of nothing but spaces counts as empty, and spaces around a key are cut off before it
    // is used.
    if (key.trim() === "") {
      showBackupErrorToast("Please enter an encryption key");
      return;
    }
    setIsCreating(true);
    try {
      // A falsy result means that the user cancelled saving. The dialog then stays open with the
      // key still entered, and no reminder time is stored.
      if (!(await createAndSaveBackup(key.trim()))) {
        showBackupInfoToast("Backup was cancelled by user");
        return;
      }
      // Stored before closing, because the result true tells `showReminder` not to do it. If
      // storing fails, the error toast appears and the dialog stays open.
      await storeReminderShownTime();
      showBackupSuccessToast("Backup created successfully! Settings have been saved to device.");
      close(true);
    } catch (error) {
      showBackupErrorToast(`Error creating backup: ${errorText(error)}`);
    } finally {
      // Also runs after the early return for a cancelled backup, so the buttons work again for
      // another try.
      setIsCreating(false);
    }
  };
  // Closes without waiting for the time to be stored; a failure is just logged.
  const postponeReminder = () => {
    unawaited(storeReminderShownTime, "backup reminder");
    close(false);
  };
  // Stores no time, since `enqueueBackupReminderIfDue` stops at this setting before it looks at
  // any times.
  const disableReminders = () => {
    the("SettingsProvider").autoBackupReminderEnabled = false;
    close(false);
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiContentSaveOutline, color: "var(--orange)" }}
      title="Backup Reminder"
      onClose={() => !isCreating && close()}
      actions={
        <>
          <Button disabled={isCreating} onClick={postponeReminder}>
            Not now
          </Button>
          <Button color="error" disabled={isCreating} onClick={disableReminders}>
            Disable reminders
          </Button>
        </>
      }
    >
      <div className="bk-content">
        {getReminderParagraphs(days).map((text) => (
          <p key={text}>{text}</p>
        ))}
        <p>You can also manage backups anytime in Settings → Local Backup.</p>
        <BackupKeyField
          label="Encryption Key"
          placeholder="Enter your backup password"
          value={key}
          onChange={setKey}
          onEnter={() => unawaited(createReminderBackup, "backup")}
        />
        <p className="k-t12 k-quiet">
          <i>Use a password you will remember. This reminder creates a private backup for your own use.</i>
        </p>
        <Button
          fullWidth
          variant="contained"
          color="success"
          disabled={isCreating}
          startIcon={<Icon path={mdiContentSaveOutline} />}
          onClick={() => unawaited(createReminderBackup, "backup")}
        >
          {isCreating ? "Creating Backup..." : "Create Backup Now"}
        </Button>
      </div>
    </KuvoDialog>
  );
}
