import { makeAutoObservable, observableRef } from "mobx";
import type { JsonObject } from "../../utils/exact_json.ts";
import { type BackupPrefs, backupGroups } from "./online_backup_groups.ts";

const passwordRules: readonly (readonly [RegExp, string])[] = [
  [/^.{6}/s, "Needs to be at least 6 characters long"],
  [/[@#$%.&*()_+]/, "Needs to have at least one special character (eg. @ # $ . % & * () _ +)"],
  [/[A-Z]/, "Needs to have at least one uppercase letter"],
  [/[a-z]/, "Needs to have at least one lowercase letter"],
  [/\d/, "Needs to have at least one number"],
];

/** Returns the rules that a password for sharing a backup breaks. */
export const getPasswordProblems = (password: string): string[] =>
  passwordRules.flatMap(([rule, problem]) => (rule.test(password) ? [] : [problem]));

/** Which groups of their online backup the player shares with others, as chosen in the dialog. */
export class BackupSharing {
  isShared = false;
  password = "";
  groups: readonly BackupPrefs[] = [];
  private _savedState = "";

  constructor() {
    makeAutoObservable(this, { groups: observableRef }, { autoBind: true });
    this._savedState = this._serialized;
  }

  /** Takes over the sharing settings that the cloud has stored. */
  loadFromCloud(configuration: JsonObject) {
    const shared = configuration.texts("ownSharePrefs", null);
    this.isShared = configuration.bool("ownShareEnabled", false);
    this.password = configuration.text("ownSharePassword", "");
    if (shared) this.groups = backupGroups.filter((group) => shared.includes(group));
    this._savedState = this._serialized;
  }
  setShared(isShared: boolean) {
    this.isShared = isShared;
  }
  setPassword(password: string) {
    this.password = password;
  }
  setChosen(group: BackupPrefs, isChosen: boolean) {
    this.groups = backupGroups.filter((one) => (one === group ? isChosen : this.groups.includes(one)));
  }

  /**
   * Saves the current choices. `send` returns whether the cloud has stored them. They count as saved unless the cloud
   * refuses them, so that closing the dialog meanwhile causes no warning.
   */
  async save(send: () => Promise<boolean>) {
    const before = this._savedState;
    this._savedState = this._serialized;
    if (!(await send())) this._setSaved(before);
  }
  private _setSaved(written: string) {
    this._savedState = written;
  }
  get isSaved() {
    return this._savedState === this._serialized;
  }
  get _serialized() {
    return [this.isShared, this.password.trim(), ...this.groups].join("\n");
  }
}
