import type { Feature } from "../../config/features.ts";
import type { BackupExportMode } from "../../services/backup/backup_format.ts";
import { enqueueBackupReminderIfDue } from "./backup_reminder.ts";
import type { BackupSummary } from "./local_backup.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    BackupDeleteDialog: object;
    /** Asks for the key of an encrypted backup. */
    BackupDecryptionKeyDialog: object;
    /** Asks whether a backup file was saved, because browsers don't report that. */
    ConfirmBackupSavedDialog: { fileName: string };
    /** `days`: days since the last backup, or 0 if there is no backup. */
    BackupReminderDialog: { days: number };
    BackupRestoreDialog: object;
    BackupSaveDialog: object;
    BackupShareDialog: object;
    ConfirmRestoreDialog: BackupSummary;
    /** `contentsByMode`: what the user's backup would contain, as text. */
    LocalBackupOptionsDialog: { contentsByMode: Record<BackupExportMode, string> };
    PreferencesImportDialog: { bytes: Uint8Array };
    PrefsLocalAfterImportDialog: object;
  }
  interface DialogResults {
    BackupDecryptionKeyDialog: string;
    ConfirmBackupSavedDialog: boolean;
    /** True after a backup was created, false for "Not now" and "Disable reminders". */
    BackupReminderDialog: boolean;
    ConfirmRestoreDialog: boolean;
    LocalBackupOptionsDialog: {
      destination: "local" | "other";
      privateOrShareable: BackupExportMode;
      encryptionKey: string;
    };
  }
}

export const backupFeature = {
  pages: {
    BackupDeleteDialog: () => import("./backup_delete_dialog.tsx"),
    BackupDecryptionKeyDialog: () => import("./backup_key_dialog.tsx"),
    ConfirmBackupSavedDialog: () => import("./confirm_backup_saved_dialog.tsx"),
    BackupReminderDialog: () => import("./backup_reminder_dialog.tsx"),
    BackupRestoreDialog: () => import("./backup_restore_dialog.tsx"),
    BackupSaveDialog: () => import("./backup_save_dialog.tsx"),
    BackupShareDialog: () => import("./backup_share_dialog.tsx"),
    ConfirmRestoreDialog: () => import("./confirm_restore_dialog.tsx"),
    LocalBackupOptionsDialog: () => import("./create_backup_dialog.tsx"),
    PreferencesImportDialog: () => import("./preferences_import_dialog.tsx"),
    PrefsLocalAfterImportDialog: () => import("./after_import_dialog.tsx"),
  },
  onAppStarted: enqueueBackupReminderIfDue,
} satisfies Feature;
