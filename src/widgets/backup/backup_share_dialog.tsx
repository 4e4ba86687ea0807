import { mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { BackupSharing, getPasswordProblems } from "../../providers/backup/backup_sharing.ts";
import { ChosenGroups, type OnlineBackup } from "../../providers/backup/online_backup.ts";
import { type BackupPrefs, backupGroups } from "../../providers/backup/online_backup_groups.ts";
import type { JsonObject } from "../../utils/exact_json.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../common/form.tsx";
import { useOpenPage } from "../common/open_page.ts";
import { PasswordField } from "../common/password_field.tsx";
import { SheetTabs } from "../common/sheet.tsx";
import {
  BackupGroupRow,
  BackupImportWidget,
  BackupRestoreButton,
  OnlineBackupDialog,
  useOnlineBackup,
} from "./online_backup_dialog.tsx";

/**
 * Attributes for the password of a shared backup. It isn't the user's own, so the browser must not save it or fill in
 * another one.
 */
const getPasswordAttributes = (maxLength: number) => ({ maxLength, autoComplete: "off" });

interface SharingSettingsProps {
  sharing: BackupSharing;
  passwordError: string;
  onPassword(password: string): void;
}

const SharingSettings = observer(({ sharing, passwordError, onPassword }: SharingSettingsProps) => {
  const choose = (group: BackupPrefs, isChosen: boolean) => {
    sharing.setChosen(group, isChosen);
    if (group !== "userscripts" || !isChosen) return;
    const text = "Ensure no identificative information is included in your existing scripts (e.g.: API Key!)";
    showToast({ text, color: toastColors.orange, seconds: 5, subject: "backup" });
  };
  return (
    <>
      <SwitchRow
        label="Share own backup"
        help="Enable other players to import your selected settings if they know your id and share password"
        value={sharing.isShared}
        onChange={sharing.setShared}
      />
      <PasswordField
        label="Share password"
        value={sharing.password}
        error={passwordError}
        onChange={onPassword}
        input={getPasswordAttributes(15)}
      />
      <p className="k-help">
        CAUTION: select a password that you will share with other users with whom you want to share your settings.
        Ensure this is NOT your game password or API key.
      </p>
      <b>Select what you want to share:</b>
      <p className="k-help">This will be applicable only if you have any settings saved in the server</p>
      {backupGroups.map((group) => (
        <div key={group} className="bk-part">
          <BackupGroupRow group={group} selectedGroups={sharing.groups} onChange={choose} />
        </div>
      ))}
    </>
  );
});

const SharedBackupForm = observer(({ backup, onFound }: { backup: OnlineBackup; onFound(copy: JsonObject): void }) => {
  const [id, setId] = useState("");
  const [password, setPassword] = useState("");
  const [errors, setErrors] = useState({ id: "", password: "" });
  const fetch = async () => {
    const empty = "Cannot be empty!";
    const idFault = id.trim() === "" ? empty : /^\d+$/.test(id.trim()) ? "" : "Incorrect numeric id!";
    const found = { id: idFault, password: idFault === "" && password.trim() === "" ? empty : "" };
    setErrors(found);
    if (found.id || found.password) return;
    const copy = await backup.fetchShared(Number(id), password.trim());
    if (copy) onFound(copy);
  };
  return (
    <form
      className="bk-content"
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        unawaited(fetch, "shared backup");
      }}
    >
      <p className="k-help">
        If you have been given another user's backup share password, you can import the user's settings to your own app
        by using this form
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
        input={getPasswordAttributes(20)}
      />
      <Button type="submit" variant="outlined" loading={backup.isBusy}>
        Fetch
      </Button>
    </form>
  );
});

/** Lets the user share their online backup with other players, and import a backup that another player has shared. */
const BackupShareDialog = observer(() => {
  const { close } = useOpenPage();
  const backup = useOnlineBackup();
  const [tab, setTab] = useState<"configure" | "import">("configure");
  const [share] = useState(() => new BackupSharing());
  const [chosen] = useState(() => new ChosenGroups([]));
  const [sharedBackup, setSharedBackup] = useState<JsonObject | null>(null);
  const [passwordError, setPasswordError] = useState("");
  const { sharingSettings: configuration } = backup;
  useEffect(() => share.loadFromCloud(configuration), [share, configuration]);

  const save = async () => {
    const password = share.password.trim();
    const problems = getPasswordProblems(password);
    setPasswordError(password === "" ? "Cannot be empty!" : problems.length > 0 ? "Invalid password" : "");
    if (password === "") return;
    if (problems.length > 0) {
      const text = `There are errors with your password:\n${problems.map((problem) => `- ${problem}`).join("\n")}`;
      showToast({ text, color: toastColors.red, seconds: 6, subject: "backup" });
      return;
    }
    await share.save(() => backup.share(share.isShared, password, share.groups));
  };
  const leave = () => {
    if (!share.isSaved) {
      const text = "You made changes to your own backup settings but didn't save them!";
      showToast({ text, color: toastColors.blue, seconds: 4 });
    }
    close();
  };
  const restore = async () => {
    if (sharedBackup) await backup.importShared(sharedBackup, chosen);
    close();
  };
  return (
    <OnlineBackupDialog
      icon={mdiShareVariant}
      title="SHARE SETTINGS"
      backup={backup}
      onClose={leave}
      action={
        tab === "configure" ? (
          <Button loading={backup.isBusy} onClick={() => unawaited(save, "share")}>
            Save
          </Button>
        ) : (
          sharedBackup && (
            <BackupRestoreButton backup={backup} settingsCopy={sharedBackup} selection={chosen} run={restore} />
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
          sharing={share}
          passwordError={passwordError}
          onPassword={(password) => {
            share.setPassword(password);
            setPasswordError("");
          }}
        />
      </div>
      <div className="bk-tab" hidden={tab !== "import"}>
        {sharedBackup ? (
          <BackupImportWidget settingsCopy={sharedBackup} selection={chosen} isOfOtherPlayer />
        ) : (
          <SharedBackupForm backup={backup} onFound={setSharedBackup} />
        )}
      </div>
    </OnlineBackupDialog>
  );
});

export default BackupShareDialog;
