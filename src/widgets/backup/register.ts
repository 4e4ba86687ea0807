import type { Feature } from "../../config/features.ts";
import type { BackupExportMode } from "../../services/backup/backup_format.ts";
import type { OpenedBackup } from "./local_backup.ts";
import { remindOfBackup } from "./reminder.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    BackupDeleteDialog: object;
    BackupKeyDialog: object;
    /** Asks whether a backup file was saved, because browsers don't report that. */
    BackupKeptDialog: { name: string };
    /** `days`: days since the last backup, or 0 if they aren't counted. */
    BackupReminderDialog: { days: number };
    BackupRestoreDialog: object;
    BackupSaveDialog: object;
    BackupShareDialog: object;
    ConfirmRestoreDialog: OpenedBackup;
    CreateBackupDialog: object;
    PreferencesImportDialog: { bytes: Uint8Array };
    PrefsLocalAfterImportDialog: object;
  }
  interface DialogResults {
    BackupKeyDialog: string;
    BackupKeptDialog: boolean;
    BackupReminderDialog: boolean;
    ConfirmRestoreDialog: boolean;
    CreateBackupDialog: { to: "local" | "other"; mode: BackupExportMode; key: string };
  }
}

export const backup: Feature = {
  pages: {
    BackupDeleteDialog: () => import("./backup_delete_dialog.tsx"),
    BackupKeyDialog: () => import("./backup_key_dialog.tsx"),
    BackupKeptDialog: () => import("./backup_kept_dialog.tsx"),
    BackupReminderDialog: () => import("./backup_reminder_dialog.tsx"),
    BackupRestoreDialog: () => import("./backup_restore_dialog.tsx"),
    BackupSaveDialog: () => import("./backup_save_dialog.tsx"),
    BackupShareDialog: () => import("./backup_share_dialog.tsx"),
    ConfirmRestoreDialog: () => import("./confirm_restore_dialog.tsx"),
    CreateBackupDialog: () => import("./create_backup_dialog.tsx"),
    PreferencesImportDialog: () => import("./preferences_import_dialog.tsx"),
    PrefsLocalAfterImportDialog: () => import("./after_import_dialog.tsx"),
  },
  onStarted: remindOfBackup,
};
