/*
 * Collects the options for a local backup and returns them as the dialog's result; it creates no
 * file itself. `askOptionsAndCreateBackup` opens it, checks the key and then saves the file or
 * hands it to another app, according to `destination`. Cancelling returns undefined, on which the
 * caller stops without a message.
 */
import { mdiContentSaveOutline, mdiLock, mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import ToggleButton from "@mui/material/ToggleButton";
import ToggleButtonGroup from "@mui/material/ToggleButtonGroup";
import { useState } from "react";
import type { BackupExportMode } from "../../services/backup/backup_format.ts";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./backup.css";
import { BackupKeyField } from "./backup_key_field.tsx";

/** Lets the user choose between a private and a shareable backup, and where to save it. */
export default function LocalBackupOptionsDialog({
  contentsByMode,
}: {
  /**
   * Describes what a backup of either kind would contain. The caller works out both texts before
   * opening the dialog, so switching the mode just picks the other text.
   */
  contentsByMode: Record<BackupExportMode, string>;
}) {
  const { close } = usePageHandle<"LocalBackupOptionsDialog">();
  // Tapping the button that is already selected makes an exclusive `ToggleButtonGroup` report
  // null. The handler ignores that, so one mode is selected at any time.
  const [mode, setMode] = useState<BackupExportMode>("private");
  // Kept here and not in the private section, so that a typed key survives a switch to "Shareable"
  // and back.
  const [key, setKey] = useState("");
  // Returns a handler for the two save buttons and for Enter in the key field, which acts like
  // "Local Save". The key is trimmed here, as it is when a file is restored: " abc " encrypts with
  // "abc", and the same input opens the file again. A key of spaces becomes "", which the caller
  // rejects for a private backup, after this dialog has closed.
  const createSaveHandler = (to: "local" | "other") => () =>
    close({ destination: to, privateOrShareable: mode, encryptionKey: key.trim() });
  return (
    <KuvoDialog
      title="Create local backup"
      closesOnOutsideTap={false}
      onClose={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button startIcon={<Icon path={mdiShareVariant} />} onClick={createSaveHandler("other")}>
            Other Apps
          </Button>
          <Button startIcon={<Icon path={mdiContentSaveOutline} />} onClick={createSaveHandler("local")}>
            Local Save
          </Button>
        </>
      }
    >
      <div className="bk-content">
        <p>Choose whether this backup is only for you or safe to share with other players.</p>
        <ToggleButtonGroup
          exclusive
          fullWidth
          aria-label="Kind of backup"
          value={mode}
          onChange={(_, chosen) => chosen && setMode(chosen)}
        >
          <ToggleButton value="private">
            <Icon path={mdiLock} size="s" />
            Private
          </ToggleButton>
          <ToggleButton value="shareable">
            <Icon path={mdiShareVariant} size="s" />
            Shareable
          </ToggleButton>
        </ToggleButtonGroup>
        {mode === "private" ? (
          <>
            <p>
              Encrypted. Keeps API keys, auth-related data and your tabs. You log in to the game's website anew in the
              browser.
            </p>
            <p>The file has your {contentsByMode.private}. When you restore it, they replace those in the app.</p>
            <BackupKeyField label="Encryption key" value={key} onChange={setKey} onEnter={createSaveHandler("local")} />
            <p className="k-t12 k-quiet">
              You will need this key to restore the settings in the future, so make sure to remember it.
            </p>
            <p className="bk-warning k-red">
              WARNING: if configured, your API Key, alternative API keys for external providers, email address, etc.,
              will be included in the backup
              <b>DO NOT SHARE IT WITH OTHERS!</b>
            </p>
          </>
        ) : (
          <>
            <p>No password. Excludes API keys, native login data, Firebase tokens and browser session state.</p>
            <p>
              The file has your {contentsByMode.shareable}. Whoever restores it gets them in place of their own. Notes
              stay out of the file.
            </p>
            <p className="k-t12 k-quiet">
              <i>This backup will be saved without a password and suggested as kuvo_settings_shareable_...</i>
            </p>
            <p className="k-t12 k-quiet">
              <i>Sensitive authentication-related data will be excluded automatically.</i>
            </p>
          </>
        )}
      </div>
    </KuvoDialog>
  );
}
