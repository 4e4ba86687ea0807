import { mdiContentSaveOutline, mdiRestore } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { restoreFromFile, saveBackup } from "../../widgets/backup/local_backup.ts";
import { FormRow, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

const fileRow = (label: string, button: string, icon: string, run: () => Promise<void>) => ({
  label,
  view: (
    <FormRow label={label}>
      <Button variant="outlined" startIcon={<Icon path={icon} />} onClick={() => unawaited(run, label)}>
        {button}
      </Button>
    </FormRow>
  ),
});

export function localBackupSection(): SearchableSection {
  const settings = the("SettingsProvider");
  return {
    title: "LOCAL BACKUP",
    rows: [
      {
        label: "Save settings locally",
        view: (
          <p className="k-help">
            Save current settings to a file and restore them later. Private backups use a key; shareable backups exclude
            sensitive authentication data.
          </p>
        ),
      },
      fileRow("Save settings", "Save", mdiContentSaveOutline, saveBackup),
      fileRow("Restore settings", "Restore", mdiRestore, restoreFromFile),
      {
        label: "Backup reminders",
        view: (
          <SwitchRow
            label="Backup reminders"
            help="Remind to create backups every 90 days"
            value={settings.autoBackupReminderEnabled}
            onChange={(on) => {
              settings.autoBackupReminderEnabled = on;
            }}
          />
        ),
      },
    ],
  };
}
