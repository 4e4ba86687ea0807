import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { asText, JsonObject } from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { firebaseFunctions } from "../cloud/firebase_functions.ts";
import { type BackupPrefs, backupGroups, gatherGroups, restoreGroups } from "./online_groups.ts";

const tell = (text: string, color: number, seconds: number) =>
  void showToast({ text, color, seconds, about: "backup" });

/** The cloud's own words. */
function tellReply(reply: JsonObject, seconds: number): boolean {
  const success = reply.bool("success");
  tell(reply.text("message", ""), success ? toastColors.green : toastColors.red, seconds);
  return success;
}

const noAnswer = "Could not connect to server";

async function lookUp(key: string, id: number) {
  const reply = await firebaseFunctions.getUserPrefs(key, id);
  if (reply.get("success") !== true) return { problem: asText(reply.get("message")) || noAnswer };
  const nothing = new JsonObject();
  return { copy: reply.object("prefs", nothing), configuration: reply.object("configuration", nothing) };
}

/** What a dialog that was closed may still change there: until then the cloud has the copy as it was before. */
let changes: Promise<unknown> = Promise.resolve();
function changing(work: Promise<void>) {
  changes = Promise.all([changes, work]);
  return work;
}

/** Groups that the player ticks, in the order in which they do. */
export class ChosenGroups {
  groups: readonly BackupPrefs[];
  /** Those whose present list gives way to the restored one. */
  overwritten: readonly BackupPrefs[] = backupGroups;

  constructor(groups: readonly BackupPrefs[] = backupGroups) {
    this.groups = groups;
    makeAutoObservable(this, { groups: observableRef, overwritten: observableRef }, { autoBind: true });
  }
  choose(group: BackupPrefs, isChosen: boolean) {
    this.groups = isChosen ? [...this.groups, group] : this.groups.filter((one) => one !== group);
  }
  overwrite(group: BackupPrefs, isOverwritten: boolean) {
    const others = this.overwritten.filter((one) => one !== group);
    this.overwritten = isOverwritten ? [...others, group] : others;
  }
}

/** The player's copy in the cloud, as long as a dialog about it is open. */
export class OnlineBackup {
  isFetched = false;
  /** Why nothing can be done with the copy. */
  problem = "";
  copy = new JsonObject();
  /** What the player shares of it. */
  configuration = new JsonObject();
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
      { copy: observableRef, configuration: observableRef, _key: false, _id: false, _isOpen: false },
      { autoBind: true },
    );
  }

  /** The dialog is there. Returns what ends it. */
  open() {
    this._isOpen = true;
    return () => {
      this._isOpen = false;
    };
  }

  async fetch() {
    await changes;
    const found = await lookUp(this._key, this._id).catch(() => ({ problem: noAnswer }));
    runInAction(() => Object.assign(this, found, { isFetched: true }));
  }

  upload(groups: readonly BackupPrefs[]) {
    const upload = this._work("Send Online Backup", async () => {
      const prefs = await gatherGroups(groups);
      tellReply(await firebaseFunctions.saveUserPrefs(this._key, prefs, this._id), 10);
    });
    return changing(upload);
  }

  restore({ groups, overwritten }: ChosenGroups) {
    return this._work("Restoring Online Backup", async () => {
      const reply = await firebaseFunctions.getUserPrefs(this._key, this._id);
      // Whoever closed the dialog meanwhile doesn't want it any more.
      if (!this._isOpen) return;
      if (reply.bool("success"))
        await restoreGroups(reply.object("prefs", new JsonObject()), groups, overwritten, false);
      tellReply(reply, 10);
    });
  }

  delete() {
    const deletion = this._work("Deleting Online Backup", async () => {
      tellReply(await firebaseFunctions.deleteUserPrefs(this._key, this._id), 4);
    });
    return changing(deletion);
  }

  /** True: the cloud has it. */
  async share(isShared: boolean, password: string, groups: readonly BackupPrefs[]): Promise<boolean> {
    let isSaved = false;
    const sharing = this._work("Sharing Online Backup", async () => {
      const share = firebaseFunctions.saveOwnBackupShare(this._key, isShared, password, [...groups], this._id);
      isSaved = tellReply(await share, 4);
    });
    await changing(sharing);
    return isSaved;
  }

  /** What another player shares with those who know the password. Null: nothing; the player has been told. */
  async fetchShared(id: number, password: string): Promise<JsonObject | null> {
    let found: JsonObject | null = null;
    await this._work("Fetching Shared Backup", async () => {
      const reply = await firebaseFunctions.getImportShare(id, password);
      if (!reply.bool("success")) {
        tellReply(reply, 4);
        return;
      }
      const copy = reply.object("prefs", new JsonObject());
      if (copy.size > 0) found = copy;
      if (found) tell(`Found backup being shared by user ${id}`, toastColors.green, 4);
      else tell("No backup found with the provided details!", toastColors.red, 4);
    });
    return found;
  }

  importShared(copy: JsonObject, { groups, overwritten }: ChosenGroups) {
    return this._work("Importing Other User Settings", async () => {
      await restoreGroups(copy, groups, overwritten, true);
      tell("Settings imported successfully!", toastColors.green, 3);
    });
  }

  /** One thing at a time; whatever fails is told. */
  private async _work(what: string, work: () => Promise<void>) {
    if (this.isBusy) return;
    this._setBusy(true);
    try {
      await work();
    } catch (error) {
      tell(`Error: ${errorText(error)}`, toastColors.red, 10);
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
