/*
 * Provides the parts that the dialogs for restoring, uploading and sharing online backups are
 * built from. `useOnlineBackup` creates the state object and starts loading; the frame observes
 * that object and shows a loading message, an error or the dialog's content. The import widget and
 * the restore button communicate through a `BackupGroupChoices` that the dialog passes to both:
 * the widget changes it, the button reads it.
 */
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import FormControlLabel from "@mui/material/FormControlLabel";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import { type BackupGroupChoices, OnlineBackup } from "../../providers/backup/online_backup.ts";
import { type BackupPrefs, backupGroups, canRestoreGroup } from "../../providers/backup/online_backup_groups.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../common/form.tsx";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { LoadingMessage } from "../common/status_messages.tsx";
import "./backup.css";

/** Loads the user's online backup when the dialog opens. */
export function useOnlineBackup(): OnlineBackup {
  // The lazy initializer keeps one object for the life of the dialog. A new one on a later render
  // would lose the loaded backup and make the effect load again.
  const [backup] = useState(() => new OnlineBackup());
  useEffect(() => unawaited(backup.loadOwnBackup(), "online backup"), [backup]);
  return backup;
}

interface Props {
  icon: string;
  title: string;
  /**
   * Must be the object that the dialog also uses for its requests, since loading, errors and
   * cancelling are all read from or sent to it.
   */
  onlineBackupState: OnlineBackup;
  /**
   * Called after the restore has been cancelled when the user taps "Close". A dialog can add its
   * own step here, as the share dialog does with its warning.
   */
  onClose(): void;
  /** Button before "Close". */
  actionButton?: ReactNode;
  children: ReactNode;
}

/** Frame of the dialogs for online backups. Loads the backup before it shows the content. */
export const OnlineBackupDialogFrame = observer(
  ({ icon, title, onlineBackupState, onClose, actionButton, children }: Props) => {
    const cancelRestoreAndClose = () => {
      // Tells the state object to give up a restore before the dialog goes away. Dialogs that
      // close themselves after a completed restore call their own `close` and skip this.
      onlineBackupState.cancelRestore();
      onClose();
    };
    // Loading is checked before the error, and the action button needs both a finished fetch and
    // no error. So nothing can be uploaded or restored from here before the server's data are
    // known.
    return (
      <KuvoDialog
        title={
          <span className="k-line">
            <Icon path={icon} size="l" />
            {title}
          </span>
        }
        onClose={onClose}
        onCancel={cancelRestoreAndClose}
        actions={
          <>
            {onlineBackupState.isFetchDone && !onlineBackupState.loadError && actionButton}
            <Button onClick={cancelRestoreAndClose}>Close</Button>
          </>
        }
      >
        {!onlineBackupState.isFetchDone ? (
          <LoadingMessage text="Fetching server info..." />
        ) : onlineBackupState.loadError ? (
          <div className="bk-content k-red" role="alert">
            <b>SERVER ERROR</b>
            <p>{onlineBackupState.loadError}</p>
          </div>
        ) : (
          children
        )}
      </KuvoDialog>
    );
  },
);

/**
 * The third text is used in the middle of sentences, hence the lower case. `Record` makes the
 * compiler demand texts for a newly added group.
 */
const backupGroupTexts: Record<BackupPrefs, readonly [title: string, subtitle: string, list: string]> = {
  shortcuts: ["Shortcuts", "Shortcuts list and settings", "shortcuts"],
  userscripts: ["User scripts", "Scripts list", "user scripts"],
  targets: ["Targets", "Targets list and notes", "targets"],
};

interface BackupGroupRowProps {
  group: BackupPrefs;
  /**
   * Determines the tick. The checkbox has no state of its own, so `onGroupToggle` must lead to a
   * changed list, or the tick stays as it was.
   */
  selectedGroups: readonly BackupPrefs[];
  /**
   * `isChosen` is the state that the user asks for, not the current one.
   */
  onGroupToggle(group: BackupPrefs, isChosen: boolean): void;
  children?: ReactNode;
}

/**
 * Isn't an observer, so it updates along with the component that uses it, which has to read the
 * chosen groups while rendering.
 */
export function BackupGroupRow({ group, selectedGroups, onGroupToggle, children }: BackupGroupRowProps) {
  const [title, subtitle] = backupGroupTexts[group];
  return (
    <FormControlLabel
      className="bk-group"
      control={
        <Checkbox checked={selectedGroups.includes(group)} onChange={(_, isChosen) => onGroupToggle(group, isChosen)} />
      }
      label={
        <>
          {title} <small className="k-quiet">{subtitle}</small> {children}
        </>
      }
    />
  );
}

function showOverwriteOptionHelpToast(group: BackupPrefs) {
  const list = backupGroupTexts[group][2];
  const text = `If enabled, your ${list} will be erased and a new list will be built from the server\n\nIf disabled, incoming ${list} will be added to the existing ones when possible (avoiding repetitions)`;
  showToast({ text, color: toastPalette.blue, seconds: 10, subject: "overwriting" });
}

interface BackupImportProps {
  backedUpSettings: JsonObject;
  groupChoices: BackupGroupChoices;
  /**
   * Adds a warning when user scripts are chosen. It doesn't affect which groups are listed.
   */
  isFromOtherPlayer?: boolean;
}

/** Lets the user choose which groups of an online backup to restore, and whether they replace the current lists. */
export const BackupImportWidget = observer(
  ({ backedUpSettings, groupChoices, isFromOtherPlayer }: BackupImportProps) => {
    const onGroupToggle = (group: BackupPrefs, isChosen: boolean) => {
      groupChoices.setGroupChosen(group, isChosen);
      // The toast is for ticking user scripts of another player. The choice has been stored by
      // now, so the warning doesn't hold it back.
      if (!isFromOtherPlayer || !isChosen || group !== "userscripts") return;
      const text =
        "Please ensure that you carefully review incoming user scripts and ensure that you trust the source.\n\nBy default, user scripts from other players will be imported as disabled";
      showToast({ text, color: toastPalette.orange, seconds: 8, subject: "backup" });
    };
    // Lists just the groups that can be restored from these settings, and offers "Overwrite
    // existing" for the ticked ones. A group that isn't listed may still be among the chosen ones,
    // which is why the restore button checks again.
    return (
      <>
        <p className="k-t12 k-quiet">Available parameters</p>
        {backupGroups
          .filter((group) => canRestoreGroup(backedUpSettings, group))
          .map((group) => (
            <div key={group} className="bk-part" role="group" aria-label={backupGroupTexts[group][0]}>
              <BackupGroupRow group={group} selectedGroups={groupChoices.chosenGroups} onGroupToggle={onGroupToggle} />
              {groupChoices.chosenGroups.includes(group) && (
                <SwitchRow
                  isIndented
                  label="Overwrite existing"
                  onInfoTap={() => showOverwriteOptionHelpToast(group)}
                  value={groupChoices.groupsOverwrittenOnRestore.includes(group)}
                  onChange={(on) => groupChoices.setGroupOverwrittenOnRestore(group, on)}
                />
              )}
            </div>
          ))}
      </>
    );
  },
);

interface BackupRestoreButtonProps {
  onlineBackupState: OnlineBackup;
  /**
   * Has to be the object that the import widget shows, or the button could disagree with the list.
   * If "targets" is chosen but these settings have just shortcuts to restore, there is no button.
   */
  backedUpSettings: JsonObject;
  groupChoices: BackupGroupChoices;
  /**
   * Supplied by the dialog, since the user's own backup and another player's are restored through
   * different methods of `OnlineBackup`.
   */
  restoreChosenGroups(): Promise<void>;
}

/** Hidden while no group is selected that can be restored. */
export const BackupRestoreButton = observer(
  ({ onlineBackupState, backedUpSettings, groupChoices, restoreChosenGroups }: BackupRestoreButtonProps) =>
    groupChoices.chosenGroups.some((group) => canRestoreGroup(backedUpSettings, group)) ? (
      <Button
        color="success"
        loading={onlineBackupState.isBusy}
        onClick={() => unawaited(restoreChosenGroups, "restore")}
      >
        Restore
      </Button>
    ) : null,
);
