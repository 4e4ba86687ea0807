/*
 * Builds the backup sections of the settings page: one for backups on a server and one for files
 * on the device. Both return a title with labeled rows. The online rows just open dialogs through
 * Navigation, while the local buttons run the backup functions directly. The online section is
 * never left out: when it can't be used, one row with a notice takes the place of its actions.
 */
import { mdiContentSaveOutline, mdiDeleteOutline, mdiDownload, mdiRestore, mdiShareVariant, mdiUpload } from "@mdi/js";
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { askOptionsAndCreateBackup, restoreBackupFromFile } from "../../widgets/backup/local_backup.ts";
import { FormRow, NavigationRow, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import type { SettingsPageState } from "./settings_page_state.ts";

/**
 * Takes the action as a function and hands it on uncalled, so nothing starts before the tap. The
 * label names the row and is also passed to unawaited along with the action.
 */
const createButtonRow = (label: string, buttonLabel: string, icon: string, onTap: () => Promise<void>) => ({
  label,
  view: (
    <FormRow label={label}>
      <Button variant="outlined" startIcon={<Icon path={icon} />} onClick={() => unawaited(onTap, label)}>
        {buttonLabel}
      </Button>
    </FormRow>
  ),
});

/**
 * The columns are label, icon, dialog and help text. "as const" keeps the dialog names as literal
 * types, so that openDialog can check them when the code is compiled.
 */
const onlineBackupActions = [
  [
    "Upload settings",
    mdiUpload,
    "BackupSaveDialog",
    "This will allow you to backup your main app settings (e.g.: scripts, shortcuts, etc.) online so that you can later restore them if needed or share them across different devices",
  ],
  [
    "Restore settings",
    mdiDownload,
    "BackupRestoreDialog",
    "This will download your saved settings and restore them in the app. Please be aware that this will overwrite your current preferences",
  ],
  [
    "Share settings",
    mdiShareVariant,
    "BackupShareDialog",
    "This will allow you to share your settings and receive settings from other players using the player ID and a password",
  ],
  [
    "Clear backup",
    mdiDeleteOutline,
    "BackupDeleteDialog",
    "In case there is an issue with your online backup when restoring or if you simply want to clear it, this will delete the online saved data",
  ],
] as const;

const onlineBackupDisabledText =
  "Online backup is temporarily disabled, please check in game or Discord for more information";

/** Creates the section for backups on the server, or a notice if there is none or it is off for all users. */
export function createOnlineBackupSection({ profile }: SettingsPageState): SearchableSection {
  const title = "ONLINE BACKUP";
  // Comes before the check of the remote switch, so an app without a server points to the local
  // backup instead of calling the online one temporarily disabled.
  if (!platform().config.hasCloud) {
    const view = (
      <p className="k-help">
        Online backups need a server that this app doesn't have. Please use the local backup below.
      </p>
    );
    return { title, rows: [{ label: "Backup", view }] };
  }
  // Replaces all the actions with the notice, so none of the dialogs can be opened from this
  // section while the switch is off.
  if (!the("SettingsProvider").backupPrefsEnabledStatusRemoteConfig) {
    const view = (
      <p className="k-help k-red" style={{ textAlign: "center" }}>
        {onlineBackupDisabledText}
      </p>
    );
    return { title, rows: [{ label: "Backup", view }] };
  }
  // Without a loaded profile the rows stay visible but disabled. The help of "Restore settings" is
  // the one shown in full, because it warns that restoring overwrites the current preferences.
  const rows = onlineBackupActions.map(([label, icon, dialogName, help]) => ({
    label,
    view: (
      <NavigationRow
        label={label}
        icon={icon}
        help={help}
        isHelpShownInFull={dialogName === "BackupRestoreDialog"}
        disabled={profile === null}
        openPage={() => the("Navigation").openDialog(dialogName, {})}
      />
    ),
  }));
  return { title, rows };
}

/** Creates the section for backups in files on the user's device. */
export function createLocalBackupSection(): SearchableSection {
  // The reminder's value is read while the section is being built, not later by the switch. The
  // caller therefore has to build the section again, for example in an observer's render, to show
  // a changed value.
  const settings = the("SettingsProvider");
  return {
    title: "LOCAL BACKUP",
    rows: [
      {
        label: "Save settings locally",
        view: (
          <p className="k-help">
            <TextWithMoreButton text="Save current settings to a file and restore them later. Private backups use a key; shareable backups exclude sensitive authentication data." />
          </p>
        ),
      },
      createButtonRow("Save settings", "Save", mdiContentSaveOutline, askOptionsAndCreateBackup),
      createButtonRow("Restore settings", "Restore", mdiRestore, restoreBackupFromFile),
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
