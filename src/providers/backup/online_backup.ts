import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { JsonObject, textOrUndefined } from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { firebaseFunctions } from "../cloud/firebase_functions.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import { type BackupPrefs, backupGroups, collectSettings, restoreSettings } from "./online_backup_groups.ts";

const showBackupToast = (text: string, color: number, seconds: number) =>
  void showToast({ text, color, seconds, subject: "backup" });

/** Shows the cloud's message in a toast, and returns whether the cloud reports success. */
function showMessageAndReturnSuccess(reply: JsonObject, seconds: number): boolean {
  const success = reply.bool("success");
  showBackupToast(reply.text("message", ""), success ? toastPalette.green : toastPalette.red, seconds);
  return success;
}

const connectionErrorMessage = "Could not connect to server";

async function fetchBackup(apiKey: string, playerId: number) {
  const reply = await firebaseFunctions.getUserPrefs(apiKey, playerId);
  if (reply.get("success") !== true)
    return { loadError: textOrUndefined(reply.get("message")) || connectionErrorMessage };
  const emptyObject = new JsonObject();
  return {
    backedUpSettings: reply.object("prefs", emptyObject),
    cloudSharingSettings: reply.object("configuration", emptyObject),
  };
}

/**
 * Resolves once all uploads and deletions are done. A dialog that is opened earlier has to wait, as it would show the
 * old backup.
 */
let whenBackupChangesDone: Promise<unknown> = Promise.resolve();
function makeBackupLoadsWaitFor(backupChange: Promise<void>) {
  whenBackupChangesDone = Promise.all([whenBackupChangesDone, backupChange]);
  return backupChange;
}

/** The groups of settings that the user ticks, in the order of ticking. */
export class BackupGroupChoices {
  chosenGroups: readonly BackupPrefs[];
  /** Groups whose current list is replaced by the restored one. The lists of all other groups are merged. */
  groupsOverwrittenOnRestore: readonly BackupPrefs[] = backupGroups;

  constructor(chosenGroups: readonly BackupPrefs[] = backupGroups) {
    this.chosenGroups = chosenGroups;
    makeAutoObservable(
      this,
      { chosenGroups: observableRef, groupsOverwrittenOnRestore: observableRef },
      { autoBind: true },
    );
  }
  setGroupChosen(group: BackupPrefs, isChosen: boolean) {
    this.chosenGroups = isChosen ? [...this.chosenGroups, group] : this.chosenGroups.filter((one) => one !== group);
  }
  setGroupOverwrittenOnRestore(group: BackupPrefs, isOverwritten: boolean) {
    const others = this.groupsOverwrittenOnRestore.filter((one) => one !== group);
    this.groupsOverwrittenOnRestore = isOverwritten ? [...others, group] : others;
  }
}

/** The user's backup in the cloud. Used while a dialog about the backup is open. */
export class OnlineBackup {
  /** Whether the request for the backup has ended, successfully or not. */
  isFetchDone = false;
  /** Error text if the backup can't be used; otherwise empty. */
  loadError = "";
  /** The settings in the backup, by storage key. Empty: there is no backup. */
  backedUpSettings = new JsonObject();
  /** What the user shares of the backup, and the password for it, as JSON from the cloud. */
  cloudSharingSettings = new JsonObject();
  isBusy = false;
  readonly #apiKey: string;
  readonly #playerId: number;
  #isRestoreCancelled = false;

  constructor() {
    const { apiKey, playerId } = the("UserController");
    this.#apiKey = apiKey;
    this.#playerId = playerId;
    makeAutoObservable(
      this,
      {
        backedUpSettings: observableRef,
        cloudSharingSettings: observableRef,
      },
      { autoBind: true },
    );
  }

  /** Cancels a restore that is still loading, because the user has closed the dialog. */
  cancelRestore() {
    this.#isRestoreCancelled = true;
  }

  async loadOwnBackup() {
    await whenBackupChangesDone;
    const fetchResult = await fetchBackup(this.#apiKey, this.#playerId).catch(() => ({
      loadError: connectionErrorMessage,
    }));
    runInAction(() => Object.assign(this, fetchResult, { isFetchDone: true }));
  }

  upload(groups: readonly BackupPrefs[]) {
    const upload = this._runUnlessBusyShowingErrors("Send Online Backup", async () => {
      const prefs = await collectSettings(groups);
      showMessageAndReturnSuccess(await firebaseFunctions.saveUserPrefs(this.#apiKey, prefs, this.#playerId), 10);
    });
    return makeBackupLoadsWaitFor(upload);
  }

  restore({ chosenGroups, groupsOverwrittenOnRestore }: BackupGroupChoices) {
    const isSamePlayer = createSamePlayerCheck();
    return this._runUnlessBusyShowingErrors("Restoring Online Backup", async () => {
      const reply = await firebaseFunctions.getUserPrefs(this.#apiKey, this.#playerId);
      if (this.#isRestoreCancelled || !isSamePlayer()) return;
      if (reply.bool("success"))
        await restoreSettings(reply.object("prefs", new JsonObject()), chosenGroups, groupsOverwrittenOnRestore, false);
      showMessageAndReturnSuccess(reply, 10);
    });
  }

  delete() {
    const deletion = this._runUnlessBusyShowingErrors("Deleting Online Backup", async () => {
      showMessageAndReturnSuccess(await firebaseFunctions.deleteUserPrefs(this.#apiKey, this.#playerId), 4);
    });
    return makeBackupLoadsWaitFor(deletion);
  }

  /** Saves whether and what the user shares. Returns true if the cloud has stored it. */
  async saveSharingSettings(isShared: boolean, password: string, groups: readonly BackupPrefs[]): Promise<boolean> {
    let isSaved = false;
    const sharing = this._runUnlessBusyShowingErrors("Sharing Online Backup", async () => {
      const replyPromise = firebaseFunctions.saveOwnBackupShare(
        this.#apiKey,
        isShared,
        password,
        [...groups],
        this.#playerId,
      );
      isSaved = showMessageAndReturnSuccess(await replyPromise, 4);
    });
    await makeBackupLoadsWaitFor(sharing);
    return isSaved;
  }

  /**
   * Fetches the settings that another player shares under this password. Returns null if there are none or the
   * request failed. The user has then seen a message.
   */
  async fetchSharedSettings(id: number, password: string): Promise<JsonObject | null> {
    let found: JsonObject | null = null;
    await this._runUnlessBusyShowingErrors("Fetching Shared Backup", async () => {
      const reply = await firebaseFunctions.getImportShare(id, password);
      if (!reply.bool("success")) {
        showMessageAndReturnSuccess(reply, 4);
        return;
      }
      const foundSettings = reply.object("prefs", new JsonObject());
      if (foundSettings.size > 0) found = foundSettings;
      if (found) showBackupToast(`Found backup being shared by user ${id}`, toastPalette.green, 4);
      else showBackupToast("No backup found with the provided details!", toastPalette.red, 4);
    });
    return found;
  }

  importSharedSettings(sharedSettings: JsonObject, { chosenGroups, groupsOverwrittenOnRestore }: BackupGroupChoices) {
    return this._runUnlessBusyShowingErrors("Importing Other User Settings", async () => {
      await restoreSettings(sharedSettings, chosenGroups, groupsOverwrittenOnRestore, true);
      showBackupToast("Settings imported successfully!", toastPalette.green, 3);
    });
  }

  /** Runs an operation and shows its errors to the user. Does nothing while another operation is running. */
  private async _runUnlessBusyShowingErrors(operationName: string, operation: () => Promise<void>) {
    if (this.isBusy) return;
    this._setBusy(true);
    try {
      await operation();
    } catch (error) {
      showBackupToast(`Error: ${errorText(error)}`, toastPalette.red, 10);
      logErrorToCrashlytics(
        `Kuvo Crash at ${operationName}`,
        `Kuvo Error: ${errorText(error)}`,
        (error as Error).stack,
      );
      logToUser(`Kuvo Crash at ${operationName}: ${errorText(error)}`);
    } finally {
      this._setBusy(false);
    }
  }
  private _setBusy(isBusy: boolean) {
    this.isBusy = isBusy;
  }
}
