import { makeAutoObservable, observableRef } from "mobx";
import type { JsonObject } from "../../utils/exact_json.ts";
import { type BackupPrefs, backupGroups } from "./online_groups.ts";

const rules: readonly (readonly [RegExp, string])[] = [
  [/^.{6}/s, "Needs to be at least 6 characters long"],
  [/[@#$%.&*()_+]/, "Needs to have at least one special character (eg. @ # $ . % & * () _ +)"],
  [/[A-Z]/, "Needs to have at least one uppercase letter"],
  [/[a-z]/, "Needs to have at least one lowercase letter"],
  [/\d/, "Needs to have at least one number"],
];

/** What is wrong with a password that other players are to be given. */
export const problemsOf = (password: string): string[] =>
  rules.flatMap(([rule, problem]) => (rule.test(password) ? [] : [problem]));

/** Which groups of their copy the player lets others have, as it stands in the dialog. */
export class OwnShare {
  isShared = false;
  password = "";
  groups: readonly BackupPrefs[] = [];
  private _saved = "";

  constructor() {
    makeAutoObservable(this, { groups: observableRef }, { autoBind: true });
    this._saved = this.written;
  }

  /** As the cloud has it. */
  take(configuration: JsonObject) {
    const shared = configuration.texts("ownSharePrefs", null);
    this.isShared = configuration.bool("ownShareEnabled", false);
    this.password = configuration.text("ownSharePassword", "");
    if (shared) this.groups = backupGroups.filter((group) => shared.includes(group));
    this._saved = this.written;
  }
  setShared(isShared: boolean) {
    this.isShared = isShared;
  }
  setPassword(password: string) {
    this.password = password;
  }
  choose(group: BackupPrefs, isChosen: boolean) {
    this.groups = backupGroups.filter((one) => (one === group ? isChosen : this.groups.includes(one)));
  }

  /** `send` tells whether the cloud has it. Until it says no, whoever leaves has saved it. */
  async save(send: () => Promise<boolean>) {
    const before = this._saved;
    this._saved = this.written;
    if (!(await send())) this._setSaved(before);
  }
  private _setSaved(written: string) {
    this._saved = written;
  }
  get isSaved() {
    return this._saved === this.written;
  }
  get written() {
    return [this.isShared, this.password.trim(), ...this.groups].join("\n");
  }
}
