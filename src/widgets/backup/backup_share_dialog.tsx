/*
 * Manages both sides of sharing in one dialog with two tabs. "Configure" edits a
 * `BackupSharingChoices`, which is filled from the server's sharing settings and saved after a
 * password check. "Import" first asks for another player's id and password; once settings are
 * found, they replace the form with the import widget and bring up the restore button. Both tabs
 * sit inside the frame, so neither is usable until the user's own backup has loaded without an
 * error.
 */
import { mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { BackupSharingChoices, getPasswordProblems } from "../../providers/backup/backup_sharing.ts";
import { BackupGroupChoices, type OnlineBackup } from "../../providers/backup/online_backup.ts";
import { type BackupPrefs, backupGroups } from "../../providers/backup/online_backup_groups.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../common/form.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { PasswordField } from "../common/password_field.tsx";
import { SheetTabs } from "../common/sheet.tsx";
import {
  BackupGroupRow,
  BackupImportWidget,
  BackupRestoreButton,
  OnlineBackupDialogFrame,
  useOnlineBackup,
} from "./online_backup_dialog.tsx";

/**
 * Attributes for the password of a shared backup. It isn't the user's own, so the browser must not save it or fill in
 * another one.
 */
const getSharePasswordAttributes = (maxLength: number) => ({ maxLength, autoComplete: "off" });

interface SharingSettingsProps {
  sharingChoices: BackupSharingChoices;
  /**
   * Message under the password field; an empty text means no error. The dialog owns it, because
   * the check runs on saving and not while typing.
   */
  passwordError: string;
  onPasswordChange(password: string): void;
}

const SharingSettings = observer(({ sharingChoices, passwordError, onPasswordChange }: SharingSettingsProps) => {
  const onGroupToggle = (group: BackupPrefs, isChosen: boolean) => {
    // The choice is stored before the warning, which informs but doesn't block: the scripts stay
    // selected whether or not the user reads the toast.
    sharingChoices.setGroupChosen(group, isChosen);
    // Warns when scripts are switched on. Other groups and unticking stay silent.
    if (group !== "userscripts" || !isChosen) return;
    const text = "Ensure no identificative information is included in your existing scripts (e.g.: API Key!)";
    showToast({ text, color: toastPalette.orange, seconds: 5, subject: "backup" });
  };
  return (
    <>
      <SwitchRow
        label="Share own backup"
        help="Enable other players to import your selected settings if they know your id and share password"
        value={sharingChoices.isBackupSharingEnabled}
        onChange={sharingChoices.setBackupSharingEnabled}
      />
      <PasswordField
        label="Share password"
        value={sharingChoices.password}
        error={passwordError}
        onChange={onPasswordChange}
        inputAttributes={{ ...getSharePasswordAttributes(15), "data-unsaved": !sharingChoices.areChangesSaved }}
      />
      <p className="k-help">
        CAUTION: select a password that you will share with other users with whom you want to share your settings.
        Ensure this is NOT your game password or API key.
      </p>
      <b>Select what you want to share:</b>
      <p className="k-help">This will be applicable only if you have any settings saved in the server</p>
      {backupGroups.map((group) => (
        <div key={group} className="bk-part">
          <BackupGroupRow group={group} selectedGroups={sharingChoices.chosenGroups} onGroupToggle={onGroupToggle} />
        </div>
      ))}
    </>
  );
});

/**
 * Looks up another player's backup. It keeps its own input and passes a result up through
 * `onFound`, whereupon the dialog replaces this form with the import widget.
 */
const FetchSharedBackupForm = observer(
  ({ backup, onFound: onBackupFound }: { backup: OnlineBackup; onFound(sharedSettings: JsonObject): void }) => {
    const [id, setId] = useState("");
    const [password, setPassword] = useState("");
    const [errors, setErrors] = useState({ id: "", password: "" });
    const fetchSharedBackup = async () => {
      const emptyFieldError = "Cannot be empty!";
      // Checks the trimmed text: "" is reported as empty, "12a" as not numeric, and " 42 " passes.
      const idError = id.trim() === "" ? emptyFieldError : /^\d+$/.test(id.trim()) ? "" : "Incorrect numeric id!";
      // Reports one problem at a time: with both fields empty, just the id gets a message. The
      // password's message appears on a later attempt, when the id is valid.
      const fieldErrors = { id: idError, password: idError === "" && password.trim() === "" ? emptyFieldError : "" };
      // Set before the early return, also when both texts are empty, so that messages from an
      // earlier attempt disappear.
      setErrors(fieldErrors);
      if (fieldErrors.id || fieldErrors.password) return;
      // `Number` ignores surrounding spaces, so the untrimmed id is fine here: " 42 " becomes 42.
      // The password has no such conversion and needs its own trim.
      const sharedSettings = await backup.fetchSharedSettings(Number(id), password.trim());
      // Without a result the form stays, with the typed values, for another attempt.
      if (sharedSettings) onBackupFound(sharedSettings);
    };
    return (
      <form
        className="bk-content"
        noValidate
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new page, which would
          // end the app's current state.
          event.preventDefault();
          unawaited(fetchSharedBackup, "shared backup");
        }}
      >
        <p className="k-help">
          If you have been given another user's backup share password, you can import the user's settings to your own
          app by using this form
        </p>
        <TextField
          fullWidth
          label="User ID"
          value={id}
          error={errors.id !== ""}
          helperText={errors.id}
          onChange={(event) => setId(event.target.value)}
          slotProps={{ htmlInput: { maxLength: 10, inputMode: "numeric", autoComplete: "off" } }}
        />
        <PasswordField
          label="Remote password"
          value={password}
          error={errors.password}
          onChange={setPassword}
          inputAttributes={getSharePasswordAttributes(20)}
        />
        <Button type="submit" variant="outlined" loading={backup.isBusy}>
          Fetch
        </Button>
      </form>
    );
  },
);

/** Lets the user share their online backup with other players, and import a backup that another player has shared. */
const BackupShareDialog = observer(() => {
  const { close } = usePageHandle();
  const backup = useOnlineBackup();
  const [tab, setTab] = useState<"configure" | "import">("configure");
  const [sharingChoices] = useState(() => new BackupSharingChoices());
  // Constructed with an empty list, unlike in the dialogs for the user's own backup, which use the
  // constructor's default.
  const [groupChoices] = useState(() => new BackupGroupChoices([]));
  // Null until a shared backup is found. It selects between form and widget, and decides whether
  // the import tab has a restore button.
  const [sharedBackup, setSharedBackup] = useState<JsonObject | null>(null);
  const [passwordError, setPasswordError] = useState("");
  const { cloudSharingSettings } = backup;
  // Runs after the first render and again when `cloudSharingSettings` becomes a different value,
  // which brings the loaded settings into the form.
  useEffect(() => sharingChoices.setChoicesFromCloud(cloudSharingSettings), [sharingChoices, cloudSharingSettings]);

  const saveSharing = async () => {
    // The trimmed password is both checked and sent, so spaces around it can't pass the check in
    // one form and reach the server in another.
    const password = sharingChoices.password.trim();
    const passwordProblems = getPasswordProblems(password);
    // Also clears the message when the password is valid. An empty password gets its message just
    // at the field; an invalid one gets a short message there and the list of problems in a toast.
    setPasswordError(password === "" ? "Cannot be empty!" : passwordProblems.length > 0 ? "Invalid password" : "");
    if (password === "") return;
    if (passwordProblems.length > 0) {
      const text = `There are errors with your password:\n${passwordProblems.map((problem) => `- ${problem}`).join("\n")}`;
      showToast({ text, color: toastPalette.red, seconds: 6, subject: "backup" });
      return;
    }
    // The request is passed as a callback, so that `sharingChoices` handles the saving around it.
    // The dialog stays open afterwards, unlike after an import.
    await sharingChoices.saveChanges(() =>
      backup.saveSharingSettings(sharingChoices.isBackupSharingEnabled, password, sharingChoices.chosenGroups),
    );
  };
  const closeWithWarning = () => {
    // Warns but closes anyway. This also applies while the import tab is in front, since the
    // configure choices exist regardless of the tab.
    if (!sharingChoices.areChangesSaved) {
      const text = "You made changes to your own backup settings but didn't save them!";
      showToast({ text, color: toastPalette.blue, seconds: 4 });
    }
    close();
  };
  const importSharedBackup = async () => {
    // The check narrows the type; the button that calls this is rendered just when a shared backup
    // is there. Closing goes straight to `close`, without the warning about unsaved sharing
    // choices.
    if (sharedBackup) await backup.importSharedSettings(sharedBackup, groupChoices);
    close();
  };
  // Both tab panels stay mounted and are merely hidden, so an id typed under "Import" is still
  // there after a visit to "Configure".
  return (
    <OnlineBackupDialogFrame
      icon={mdiShareVariant}
      title="SHARE SETTINGS"
      onlineBackupState={backup}
      onClose={closeWithWarning}
      actionButton={
        tab === "configure" ? (
          <Button loading={backup.isBusy} onClick={() => unawaited(saveSharing, "share")}>
            Save
          </Button>
        ) : (
          sharedBackup && (
            <BackupRestoreButton
              onlineBackupState={backup}
              backedUpSettings={sharedBackup}
              groupChoices={groupChoices}
              restoreChosenGroups={importSharedBackup}
            />
          )
        )
      }
    >
      <SheetTabs<"configure" | "import">
        value={tab}
        tabs={[
          ["configure", "CONFIGURE"],
          ["import", "IMPORT"],
        ]}
        onChange={setTab}
      />
      <div className="bk-tab" hidden={tab !== "configure"}>
        <SharingSettings
          sharingChoices={sharingChoices}
          passwordError={passwordError}
          onPasswordChange={(password) => {
            sharingChoices.setPassword(password);
            // The old message was about the previous text, so typing removes it until the next
            // save checks again.
            setPasswordError("");
          }}
        />
      </div>
      <div className="bk-tab" hidden={tab !== "import"}>
        {sharedBackup ? (
          <BackupImportWidget backedUpSettings={sharedBackup} groupChoices={groupChoices} isFromOtherPlayer />
        ) : (
          <FetchSharedBackupForm backup={backup} onFound={setSharedBackup} />
        )}
      </div>
    </OnlineBackupDialogFrame>
  );
});

export default BackupShareDialog;
