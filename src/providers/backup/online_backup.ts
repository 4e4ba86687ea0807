import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { asText, JsonObject } from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { firebaseFunctions } from "../cloud/firebase_functions.ts";
import { type BackupPrefs, backupGroups, collectGroups, restoreGroups } from "./online_backup_groups.ts";

const showBackupToast = (text: string, color: number, seconds: number) =>
  void showToast({ text, color, seconds, subject: "backup" });

/** Shows the cloud's message in a toast, and returns whether the cloud reports success. */
function showCloudMessage(reply: JsonObject, seconds: number): boolean {
  const success = reply.bool("success");
  showBackupToast(reply.text("message", ""), success ? toastColors.green : toastColors.red, seconds);
  return success;
}

const connectionError = "Could not connect to server";

async function fetchCopy(key: string, id: number) {
  const reply = await firebaseFunctions.getUserPrefs(key, id);
  if (reply.get("success") !== true) return { loadError: asText(reply.get("message")) || connectionError };
  const emptyObject = new JsonObject();
  return {
    settingsCopy: reply.object("prefs", emptyObject),
    sharingSettings: reply.object("configuration", emptyObject),
  };
}

/**
 * Resolves once all uploads and deletions are done. A dialog that is opened earlier has to wait, as it would show the
 * old copy.
 */
let runningChanges: Promise<unknown> = Promise.resolve();
function trackChange(work: Promise<void>) {
  runningChanges = Promise.all([runningChanges, work]);
  return work;
}

/** The groups of settings that the player ticks, in the order of ticking. */
export class ChosenGroups {
  groups: readonly BackupPrefs[];
  /** Groups whose current list is replaced by the restored one. The lists of all other groups are merged. */
  overwritten: readonly BackupPrefs[] = backupGroups;

  constructor(groups: readonly BackupPrefs[] = backupGroups) {
    this.groups = groups;
    makeAutoObservable(this, { groups: observableRef, overwritten: observableRef }, { autoBind: true });
  }
  setChosen(group: BackupPrefs, isChosen: boolean) {
    this.groups = isChosen ? [...this.groups, group] : this.groups.filter((one) => one !== group);
  }
  setOverwritten(group: BackupPrefs, isOverwritten: boolean) {
    const others = this.overwritten.filter((one) => one !== group);
    this.overwritten = isOverwritten ? [...others, group] : others;
  }
}

/** The player's backup in the cloud. Used while a dialog about the backup is open. */
export class OnlineBackup {
  isFetched = false;
  /** Error text if the backup can't be used; otherwise empty. */
  loadError = "";
  settingsCopy = new JsonObject();
  /** Which parts of the backup the player shares, as the cloud has stored it. */
  sharingSettings = new JsonObject();
  isBusy = false;
  private readonly _key: string;
  private readonly _id: number;
  private _isOpen = true;

  constructor() {
    const { apiKey, playerId } = the("UserController");
    this._key = apiKey;
    this._id = playerId;
    makeAutoObservable<this, "_key" | "_id" | "_isOpen">(
      this,
      { settingsCopy: observableRef, sharingSettings: observableRef, _key: false, _id: false, _isOpen: false },
      { autoBind: true },
    );
  }

  /** Marks the dialog as open. Returns a function that marks it as closed. */
  open() {
    this._isOpen = true;
    return () => {
      this._isOpen = false;
    };
  }

  async fetch() {
    await runningChanges;
    const fetchResult = await fetchCopy(this._key, this._id).catch(() => ({ loadError: connectionError }));
    runInAction(() => Object.assign(this, fetchResult, { isFetched: true }));
  }

  upload(groups: readonly BackupPrefs[]) {
    const upload = this._runExclusively("Send Online Backup", async () => {
      const prefs = await collectGroups(groups);
      showCloudMessage(await firebaseFunctions.saveUserPrefs(this._key, prefs, this._id), 10);
    });
    return trackChange(upload);
  }

  restore({ groups, overwritten }: ChosenGroups) {
    return this._runExclusively("Restoring Online Backup", async () => {
      const reply = await firebaseFunctions.getUserPrefs(this._key, this._id);
      // The player closed the dialog during the request and no longer expects a restore.
      if (!this._isOpen) return;
      if (reply.bool("success"))
        await restoreGroups(reply.object("prefs", new JsonObject()), groups, overwritten, false);
      showCloudMessage(reply, 10);
    });
  }

  delete() {
    const deletion = this._runExclusively("Deleting Online Backup", async () => {
      showCloudMessage(await firebaseFunctions.deleteUserPrefs(this._key, this._id), 4);
    });
    return trackChange(deletion);
  }

  /** Saves whether and what the player shares. Returns true if the cloud has stored it. */
  async share(isShared: boolean, password: string, groups: readonly BackupPrefs[]): Promise<boolean> {
    let isSaved = false;
    const sharing = this._runExclusively("Sharing Online Backup", async () => {
      const share = firebaseFunctions.saveOwnBackupShare(this._key, isShared, password, [...groups], this._id);
      isSaved = showCloudMessage(await share, 4);
    });
    await trackChange(sharing);
    return isSaved;
  }

  /**
   * Fetches the settings that another player shares under this password. Returns null after telling the player that
   * there are none.
   */
  async fetchShared(id: number, password: string): Promise<JsonObject | null> {
    let found: JsonObject | null = null;
    await this._runExclusively("Fetching Shared Backup", async () => {
      const reply = await firebaseFunctions.getImportShare(id, password);
      if (!reply.bool("success")) {
        showCloudMessage(reply, 4);
        return;
      }
      const copy = reply.object("prefs", new JsonObject());
      if (copy.size > 0) found = copy;
      if (found) showBackupToast(`Found backup being shared by user ${id}`, toastColors.green, 4);
      else showBackupToast("No backup found with the provided details!", toastColors.red, 4);
    });
    return found;
  }

  importShared(copy: JsonObject, { groups, overwritten }: ChosenGroups) {
    return this._runExclusively("Importing Other User Settings", async () => {
      await restoreGroups(copy, groups, overwritten, true);
      showBackupToast("Settings imported successfully!", toastColors.green, 3);
    });
  }

  /** Runs one operation at a time, and shows its errors to the player. */
  private async _runExclusively(what: string, work: () => Promise<void>) {
    if (this.isBusy) return;
    this._setBusy(true);
    try {
      await work();
    } catch (error) {
      showBackupToast(`Error: ${errorText(error)}`, toastColors.red, 10);
      logErrorToCrashlytics(`Kuvo Crash at ${what}`, `Kuvo Error: ${errorText(error)}`, (error as Error).stack);
      logToUser(`Kuvo Crash at ${what}: ${errorText(error)}`);
    } finally {
      this._setBusy(false);
    }
  }
  private _setBusy(isBusy: boolean) {
    this.isBusy = isBusy;
  }
}
