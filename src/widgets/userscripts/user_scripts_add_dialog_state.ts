import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { tryParseHeader } from "../../providers/userscripts/script_header.ts";
import {
  apiKeyPlaceholder,
  isScriptAddress,
  UserScriptModel,
  type UserScriptTime,
} from "../../providers/userscripts/user_script_model.ts";
import type { ScriptChange } from "../../providers/userscripts/user_scripts_provider.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { overReload } from "../../utils/over_reload.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

type Side = "manual" | "remote";
type Fields = "name" | "source" | "url";

/** A smaller dialog over this one. */
export type Question =
  | { is: "key" }
  | { is: "aboutKeys" }
  | { is: "discard" }
  | { is: "grants"; grants: string[]; answer(allowed: boolean): void };

/** `of`: the script that is changed, null for a new one. Keys stay out of it. */
type Draft = Pick<UserScriptsAddDialogState, "name" | "source" | "time" | "url"> & { of: string | null };
const draft = overReload<Draft>("kuvo_scriptDraft");

const fileNameIn = /([^/?#]+)\/?(?:[?#].*)?$/;
const noHeader = "No header was found in the script, it will be injected in all pages!";
const nameTaken = "Script name already taken!";
/** Nobody has read a warning sooner: another tap on the same button is still the first one's. */
const readMs = 1000;

const warn = (text: string, seconds = 4) => showToast({ text, color: toastColors.orange, seconds });
const praise = (text: string) => void showToast({ text, color: toastColors.green, seconds: 4 });

/** What the player types about a script, new or known, and how it gets into the store. */
export class UserScriptsAddDialogState {
  /** The one that is changed; absent: a new one is added. */
  readonly script: UserScriptModel | undefined;
  side: Side;
  name: string;
  source: string;
  time: UserScriptTime;
  url: string;
  customApiKey: string;
  /** Loaded from the address; nothing is stored before the player has seen it. */
  fetched: UserScriptModel | null = null;
  isFetching = false;
  faults: Partial<Record<Fields, string>> = {};
  question: Question | null = null;
  private readonly _close: () => void;
  private readonly _start: string;
  private readonly _warnedOfKey = new Set<Side>();
  private _warnedAt = 0;
  private _fetches = 0;
  private _closeKeyWarning: (() => void) | undefined;
  /** What is kept over a reload is this dialog's: another one may have typed it. */
  private _hasDraft = false;

  constructor({ script, url, close }: { script?: UserScriptModel; url?: string; close(): void }) {
    this.script = script;
    this.side = url === undefined ? "manual" : "remote";
    this.name = script?.name ?? "";
    this.source = script?.source ?? "";
    this.time = script?.time ?? "end";
    this.url = url ?? script?.url ?? "";
    this.customApiKey = script?.customApiKey ?? "";
    this._close = () => {
      if (this._hasDraft) draft.set(null);
      close();
    };
    this._start = this._typed;
    const left = url === undefined ? draft.get() : null;
    if (left?.of === this._of) {
      const { of, ...typed } = left;
      Object.assign(this, typed);
      this._hasDraft = true;
    }
    makeAutoObservable<
      this,
      "_close" | "_start" | "_warnedOfKey" | "_warnedAt" | "_fetches" | "_closeKeyWarning" | "_hasDraft"
    >(
      this,
      {
        script: false,
        fetched: observableRef,
        question: observableRef,
        _close: false,
        _start: false,
        _warnedOfKey: false,
        _warnedAt: false,
        _fetches: false,
        _closeKeyWarning: false,
        _hasDraft: false,
      },
      { autoBind: true },
    );
  }

  private get _of() {
    return this.script?.name ?? null;
  }
  private get _typed() {
    return JSON.stringify([this.name, this.source, this.time, this.url, this.customApiKey]);
  }

  private get _shownSource(): string {
    return this.side === "remote" && this.fetched ? this.fetched.source : this.source;
  }
  /** The script on this side wants a game key. */
  get usesApiKey(): boolean {
    return this._shownSource.includes(apiKeyPlaceholder);
  }
  /** File names of the libraries that the script on this side asks for. The app loads none of them. */
  get missingLibraries(): string[] {
    const addresses = tryParseHeader(this._shownSource)?.requires ?? [];
    return addresses.filter((address) => address !== "").map((address) => fileNameIn.exec(address)?.[1] ?? address);
  }

  turnTo(side: Side) {
    this.side = side;
  }
  type(field: Fields, text: string) {
    if (field === "url") this._dropFetch();
    if (field === "source") this._followHeader(text);
    this[field] = text;
    if (this.faults[field]) this.faults = { ...this.faults, [field]: undefined };
  }
  setTime(time: UserScriptTime) {
    this.time = time;
  }
  /** A pasted script comes with its time. What the player chooses then stays until the header asks for another one. */
  private _followHeader(source: string) {
    const time = UserScriptModel.tryGetTime(source);
    if (time !== UserScriptModel.tryGetTime(this.source)) this.time = time;
  }
  ask(question: Question | null) {
    if (question) this._closeKeyWarning?.();
    this.question = question;
  }

  /** The player's browser may load the app anew, or drop its page in the background. */
  keepDraft() {
    if (this._typed === this._start) return;
    const { name, source, time, url } = this;
    draft.set({ name, source, time, url, of: this._of });
    this._hasDraft = true;
  }

  /** Asks first when something that the player typed would be lost. */
  leave() {
    if (this._typed === this._start) this.discard();
    else this.question = { is: "discard" };
  }
  discard() {
    this._closeKeyWarning?.();
    this._close();
  }

  setKey(key: string) {
    this.customApiKey = key.trim();
    // Whoever has seen the field knows which key is used.
    this._warnedOfKey.add(this.side);
    this.question = null;
  }

  /** On the button that ends this side of the dialog. */
  get doneLabel() {
    if (this.side === "manual") return this.script ? "Save" : "Add";
    return this.script ? "Update" : "Load";
  }

  private _isKeyMissing(): boolean {
    if (clock.since(this._warnedAt) < readMs && this.customApiKey === "") return true;
    this._closeKeyWarning?.();
    if (!this.usesApiKey || this.customApiKey !== "" || this._warnedOfKey.has(this.side)) return false;
    this._warnedOfKey.add(this.side);
    this._warnedAt = clock.now();
    this._closeKeyWarning = warn(
      `This script uses an API key.\n\nUnless you specify a custom one for it, your Zendra Kuvo API key will be used!\n\nPress 'Set API Key' to configure or '${this.doneLabel}' again to proceed without one.`,
      10,
    );
    return true;
  }

  private async _confirmGrantedAccess(grants: readonly string[]): Promise<boolean> {
    const real = grants.map((grant) => grant.trim()).filter((grant) => grant !== "" && grant !== "none");
    if (real.length === 0) return true;
    const allowed = await new Promise<boolean>((answer) => this.ask({ is: "grants", grants: real, answer }));
    this.ask(null);
    return allowed;
  }

  /** Until the stored scripts are loaded nothing would be kept. */
  private _isLocked(): boolean {
    const store = the("UserScriptsProvider");
    if (store.scriptsLoadedCorrectly) return false;
    unawaited(store.showSafeModeWarning(), "scripts warning");
    return true;
  }

  // By hand

  private _check(): boolean {
    this.name = this.name.trim();
    const faults: typeof this.faults = {};
    if (this.name === "") faults.name = "Enter a valid name!";
    else if (the("UserScriptsProvider").isNameTaken(this.name, this._stored)) faults.name = nameTaken;
    if (this.source.trim() === "") faults.source = "Cannot be empty!";
    this.faults = faults;
    return !faults.name && !faults.source;
  }

  private get _stored() {
    return the("UserScriptsProvider").userScriptList.find(({ name }) => name === this.script?.name);
  }

  async save() {
    if (!this._check() || this._isLocked()) return;
    const header = tryParseHeader(this.source);
    const added = this.script ? null : this._made();
    if (added === undefined || this._isKeyMissing()) return;
    if (!(await this._confirmGrantedAccess(header?.grants ?? []))) return;
    const saved = added ? this._add(added) : this._change();
    if (!saved) return;
    if (!header) showToast({ text: noHeader, color: toastColors.orange, seconds: 4 });
    this._close();
  }

  /** The new script; nothing, and a word to the player, when its header isn't whole. */
  private _made(): UserScriptModel | undefined {
    const { name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const options = { name, source, time, customApiKey, customApiKeyCandidate };
    const header = tryParseHeader(source);
    try {
      return UserScriptModel.fromMetaMap(header ?? { name, source }, { ...options, manuallyEdited: !header });
    } catch (error) {
      warn(`Error parsing script: ${errorText(error)}`);
      return undefined;
    }
  }

  private _add(script: UserScriptModel): boolean {
    const added = the("UserScriptsProvider").addUserScriptByModel(script);
    if (!added) warn(`${nameTaken}\n\nYou already have "${script.name}": edit or remove that one first.`);
    return added;
  }

  private _change(): boolean {
    const { script, name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const edited = script!.edited || source !== script!.source || name !== script!.name;
    return this._update({ name, source, time, fromRemote: false, edited, customApiKey, customApiKeyCandidate });
  }

  private _update(change: ScriptChange): boolean {
    const updated = the("UserScriptsProvider").updateUserScript(this.script!, change);
    if (!updated) warn(`"${this.script!.name}" is no longer among your scripts.`);
    return updated;
  }

  // From an address

  async fetch() {
    this.url = this.url.trim();
    this.faults = isScriptAddress(this.url) ? {} : { url: "Enter a valid URL!" };
    if (this.faults.url) return;
    this.isFetching = true;
    const attempt = ++this._fetches;
    const { script, message, success } = await UserScriptModel.fromURL(this.url);
    // The address was changed meanwhile.
    if (attempt !== this._fetches) return;
    runInAction(() => {
      this.isFetching = false;
      if (!script) return;
      this.fetched = script;
      this._warnedOfKey.delete("remote");
    });
    if (!this.script) {
      if (success) praise(message);
      else warn(message || "An unknown error occurred during fetch.");
    } else if (script) {
      this._tellVersion(script.version, this.script);
    } else {
      log(`An error occurred while checking for update for script ${this.script.name}: ${message}`);
      warn(message || "An unknown error occurred while checking for update.");
    }
  }

  private _tellVersion(version: string, { version: current }: UserScriptModel) {
    const isNewer = UserScriptModel.isNewerVersion(version, current);
    const text = isNewer
      ? `Newer version found: ${version}\nPlease review changes and save!`
      : `No newer version found. Current: ${current}`;
    log(text);
    if (isNewer) praise(text);
    else warn(text);
  }

  private _dropFetch() {
    this._fetches++;
    this.isFetching = false;
  }

  clear() {
    this._dropFetch();
    this.url = "";
    this.fetched = null;
    this.faults = {};
    this._warnedOfKey.delete("remote");
    if (this.script) this._warnedOfKey.delete("manual");
  }

  /** Takes over what was fetched. */
  async load() {
    const { fetched, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    if (!fetched || this._isLocked() || this._isKeyMissing()) return;
    if (!(await this._confirmGrantedAccess(fetched.grants))) return;
    if (this.script) {
      const { name, time, source, url } = fetched;
      const change = { name, time, source, fromRemote: true, edited: false, customApiKey, customApiKeyCandidate };
      if (!this._update(url === null ? change : { ...change, url })) return;
      praise("Script successfully updated!");
    } else {
      Object.assign(fetched, { customApiKey, customApiKeyCandidate });
      if (!this._add(fetched)) return;
      praise("Script successfully added!");
    }
    this._close();
  }
}
