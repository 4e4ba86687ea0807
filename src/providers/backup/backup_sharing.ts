import { makeAutoObservable, observableRef } from "mobx";
import type { JsonObject } from "../../utils/exact_json.ts";
import { type BackupPrefs, backupGroups } from "./online_backup_groups.ts";

const passwordPatternsAndErrorTexts: readonly (readonly [RegExp, string])[] = [
  [/^.{6}/s, "Needs to be at least 6 characters long"],
  [/[@#$%.&*()_+]/, "Needs to have at least one special character (eg. @ # $ . % & * () _ +)"],
  [/[A-Z]/, "Needs to have at least one uppercase letter"],
  [/[a-z]/, "Needs to have at least one lowercase letter"],
  [/\d/, "Needs to have at least one number"],
];

/** Returns the rules that a password for sharing a backup breaks. */
export const getPasswordProblems = (password: string): string[] =>
  passwordPatternsAndErrorTexts.flatMap(([rule, problem]) => (rule.test(password) ? [] : [problem]));

/** Which groups of their online backup the user shares with others, as chosen in the dialog. */
export class BackupSharingChoices {
  isBackupSharingEnabled = false;
  password = "";
  chosenGroups: readonly BackupPrefs[] = [];
  private _savedChoicesText = "";

  constructor() {
    makeAutoObservable(this, { chosenGroups: observableRef }, { autoBind: true });
    this._savedChoicesText = this._currentChoicesText;
  }

  /** Takes over the sharing settings that the cloud has stored. */
  setChoicesFromCloud(configuration: JsonObject) {
    const storedGroups = configuration.textList("ownSharePrefs", null);
    this.isBackupSharingEnabled = configuration.bool("ownShareEnabled", false);
    this.password = configuration.text("ownSharePassword", "");
    if (storedGroups) this.chosenGroups = backupGroups.filter((group) => storedGroups.includes(group));
    this._savedChoicesText = this._currentChoicesText;
  }
  setBackupSharingEnabled(isShared: boolean) {
    this.isBackupSharingEnabled = isShared;
  }
  setPassword(password: string) {
    this.password = password;
  }
  setGroupChosen(group: BackupPrefs, isChosen: boolean) {
    this.chosenGroups = backupGroups.filter((one) => (one === group ? isChosen : this.chosenGroups.includes(one)));
  }

  /**
   * Saves the current choices. `sendToCloud` returns whether the cloud has stored them. They count as saved unless the
   * cloud refuses them, so that closing the dialog meanwhile causes no warning.
   */
  async saveChanges(sendToCloud: () => Promise<boolean>) {
    const previousState = this._savedChoicesText;
    this._savedChoicesText = this._currentChoicesText;
    if (!(await sendToCloud())) this._undoMarkingAsSaved(previousState);
  }
  private _undoMarkingAsSaved(savedState: string) {
    this._savedChoicesText = savedState;
  }
  get areChangesSaved() {
    return this._savedChoicesText === this._currentChoicesText;
  }
  get _currentChoicesText() {
    return [this.isBackupSharingEnabled, this.password.trim(), ...this.chosenGroups].join("\n");
  }
}
