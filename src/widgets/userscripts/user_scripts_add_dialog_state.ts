import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { tryParseHeader } from "../../providers/userscripts/script_header.ts";
import {
  apiKeyPlaceholder,
  isSafeScriptUrl,
  UserScriptModel,
  type UserScriptTime,
} from "../../providers/userscripts/user_script_model.ts";
import type { ScriptChange } from "../../providers/userscripts/user_scripts_provider.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { createTabValue } from "../../utils/tab_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

type DialogSide = "manual" | "remote";
type ScriptTextField = "name" | "source" | "url";

/** A smaller dialog above the script dialog. */
export type OverlayDialog =
  | { is: "key" }
  | { is: "aboutKeys" }
  | { is: "discard" }
  | { is: "grants"; grants: string[]; answer(allowed: boolean): void };

/**
 * Unsaved input, stored in the browser tab. `of` is the name of the edited script, or null for a new one. API keys
 * aren't stored.
 */
type ScriptDraft = Pick<UserScriptsAddDialogState, "name" | "source" | "time" | "url"> & { of: string | null };
const storedDraft = createTabValue<ScriptDraft>("kuvo_scriptDraft");

const fileNamePattern = /([^/?#]+)\/?(?:[?#].*)?$/;
const noHeaderWarning = "No header was found in the script, it will be injected in all pages!";
const nameTakenError = "Script name already taken!";
/** Taps within this time after a warning don't confirm it, because the user can't have read it yet. */
const minReadMs = 1000;

const showWarning = (text: string, seconds = 4) => showToast({ text, color: toastColors.orange, seconds });
const showSuccess = (text: string) => void showToast({ text, color: toastColors.green, seconds: 4 });

/** State of the dialog that adds or edits a userscript. */
export class UserScriptsAddDialogState {
  /** The edited script, or undefined for a new one. */
  readonly script: UserScriptModel | undefined;
  visibleSide: DialogSide;
  name: string;
  source: string;
  time: UserScriptTime;
  url: string;
  customApiKey: string;
  /** Script loaded from the URL. It is stored only after the user has reviewed it. */
  fetchedScript: UserScriptModel | null = null;
  isFetching = false;
  errors: Partial<Record<ScriptTextField, string>> = {};
  overlayDialog: OverlayDialog | null = null;
  private readonly _close: () => void;
  private readonly _initialInput: string;
  private readonly _sidesWarnedAboutKey = new Set<DialogSide>();
  private _warnedAt = 0;
  private _fetchCount = 0;
  private _closeKeyWarning: (() => void) | undefined;
  /** Whether this dialog has written or restored the stored draft. Only then it deletes the draft on closing. */
  private _hasDraft = false;

  constructor({ script, url, close }: { script?: UserScriptModel; url?: string; close(): void }) {
    this.script = script;
    this.visibleSide = url === undefined ? "manual" : "remote";
    this.name = script?.name ?? "";
    this.source = script?.source ?? "";
    this.time = script?.time ?? "end";
    this.url = url ?? script?.url ?? "";
    this.customApiKey = script?.customApiKey ?? "";
    this._close = () => {
      if (this._hasDraft) storedDraft.set(null);
      close();
    };
    this._initialInput = this._currentInput;
    const restoredDraft = url === undefined ? storedDraft.get() : null;
    if (restoredDraft?.of === this._editedScriptName) {
      const { of, ...typed } = restoredDraft;
      Object.assign(this, typed);
      this._hasDraft = true;
    }
    makeAutoObservable<
      this,
      | "_close"
      | "_initialInput"
      | "_sidesWarnedAboutKey"
      | "_warnedAt"
      | "_fetchCount"
      | "_closeKeyWarning"
      | "_hasDraft"
    >(
      this,
      {
        script: false,
        fetchedScript: observableRef,
        overlayDialog: observableRef,
        _close: false,
        _initialInput: false,
        _sidesWarnedAboutKey: false,
        _warnedAt: false,
        _fetchCount: false,
        _closeKeyWarning: false,
        _hasDraft: false,
      },
      { autoBind: true },
    );
  }

  private get _editedScriptName() {
    return this.script?.name ?? null;
  }
  private get _currentInput() {
    return JSON.stringify([this.name, this.source, this.time, this.url, this.customApiKey]);
  }

  private get _shownSource(): string {
    return this.visibleSide === "remote" && this.fetchedScript ? this.fetchedScript.source : this.source;
  }
  /** Whether the shown script contains the placeholder for an API key. */
  get usesApiKey(): boolean {
    return this._shownSource.includes(apiKeyPlaceholder);
  }
  /** File names of the libraries that the shown script requires. The app doesn't load them. */
  get missingLibraries(): string[] {
    const addresses = tryParseHeader(this._shownSource)?.requires ?? [];
    return addresses
      .filter((address) => address !== "")
      .map((address) => fileNamePattern.exec(address)?.[1] ?? address);
  }

  showSide(side: DialogSide) {
    this.visibleSide = side;
  }
  setText(field: ScriptTextField, text: string) {
    if (field === "url") this._cancelFetch();
    if (field === "source") this._adoptHeaderTime(text);
    this[field] = text;
    if (this.errors[field]) this.errors = { ...this.errors, [field]: undefined };
  }
  setTime(time: UserScriptTime) {
    this.time = time;
  }
  /**
   * Takes the injection time from the script's header whenever the header's time changes. The user can change it
   * afterwards.
   */
  private _adoptHeaderTime(source: string) {
    const time = UserScriptModel.tryGetTime(source);
    if (time !== UserScriptModel.tryGetTime(this.source)) this.time = time;
  }
  showOverlayDialog(question: OverlayDialog | null) {
    if (question) this._closeKeyWarning?.();
    this.overlayDialog = question;
  }

  /** Stores the input in the browser tab, because the browser may reload the app or unload it in the background. */
  saveDraft() {
    if (this._currentInput === this._initialInput) return;
    const { name, source, time, url } = this;
    storedDraft.set({ name, source, time, url, of: this._editedScriptName });
    this._hasDraft = true;
  }

  /** Closes the dialog, but asks first if there are unsaved changes. */
  requestClose() {
    if (this._currentInput === this._initialInput) this.discard();
    else this.overlayDialog = { is: "discard" };
  }
  discard() {
    this._closeKeyWarning?.();
    this._close();
  }

  setCustomApiKey(key: string) {
    this.customApiKey = key.trim();
    // The user has seen the key field, so the warning about the app's own key isn't needed any more.
    this._sidesWarnedAboutKey.add(this.visibleSide);
    this.overlayDialog = null;
  }

  /** Label of the button that saves the script. */
  get submitLabel() {
    if (this.visibleSide === "manual") return this.script ? "Save" : "Add";
    return this.script ? "Update" : "Load";
  }

  private _warnAboutMissingKey(): boolean {
    if (clock.since(this._warnedAt) < minReadMs && this.customApiKey === "") return true;
    this._closeKeyWarning?.();
    if (!this.usesApiKey || this.customApiKey !== "" || this._sidesWarnedAboutKey.has(this.visibleSide)) return false;
    this._sidesWarnedAboutKey.add(this.visibleSide);
    this._warnedAt = clock.now();
    this._closeKeyWarning = showWarning(
      `This script uses an API key.\n\nUnless you specify a custom one for it, your Zendra Kuvo API key will be used!\n\nPress 'Set API Key' to configure or '${this.submitLabel}' again to proceed without one.`,
      10,
    );
    return true;
  }

  private async _confirmGrantedAccess(grants: readonly string[]): Promise<boolean> {
    const requestedGrants = grants.map((grant) => grant.trim()).filter((grant) => grant !== "" && grant !== "none");
    if (requestedGrants.length === 0) return true;
    const allowed = await new Promise<boolean>((answer) =>
      this.showOverlayDialog({ is: "grants", grants: requestedGrants, answer }),
    );
    this.showOverlayDialog(null);
    return allowed;
  }

  /** Returns true and shows a warning if the stored scripts couldn't be loaded. Changes wouldn't be saved then. */
  private _warnIfReadOnly(): boolean {
    const store = the("UserScriptsProvider");
    if (store.scriptsLoadedCorrectly) return false;
    unawaited(store.showSafeModeWarning(), "scripts warning");
    return true;
  }

  // Script as text

  private _validate(): boolean {
    this.name = this.name.trim();
    const faults: typeof this.errors = {};
    if (this.name === "") faults.name = "Enter a valid name!";
    else if (the("UserScriptsProvider").isNameTaken(this.name, this._storedScript)) faults.name = nameTakenError;
    if (this.source.trim() === "") faults.source = "Cannot be empty!";
    this.errors = faults;
    return !faults.name && !faults.source;
  }

  private get _storedScript() {
    return the("UserScriptsProvider").userScriptList.find(({ name }) => name === this.script?.name);
  }

  async save() {
    if (!this._validate() || this._warnIfReadOnly()) return;
    const header = tryParseHeader(this.source);
    const added = this.script ? null : this._createScript();
    if (added === undefined || this._warnAboutMissingKey()) return;
    if (!(await this._confirmGrantedAccess(header?.grants ?? []))) return;
    const saved = added ? this._add(added) : this._saveChanges();
    if (!saved) return;
    if (!header) showToast({ text: noHeaderWarning, color: toastColors.orange, seconds: 4 });
    this._close();
  }

  /** Creates the new script. If its header is invalid, shows a warning and returns undefined. */
  private _createScript(): UserScriptModel | undefined {
    const { name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const options = { name, source, time, customApiKey, customApiKeyCandidate };
    const header = tryParseHeader(source);
    try {
      return UserScriptModel.fromMetaMap(header ?? { name, source }, { ...options, manuallyEdited: !header });
    } catch (error) {
      showWarning(`Error parsing script: ${errorText(error)}`);
      return undefined;
    }
  }

  private _add(script: UserScriptModel): boolean {
    const added = the("UserScriptsProvider").addUserScriptByModel(script);
    if (!added) showWarning(`${nameTakenError}\n\nYou already have "${script.name}": edit or remove that one first.`);
    return added;
  }

  private _saveChanges(): boolean {
    const { script, name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const edited = script!.edited || source !== script!.source || name !== script!.name;
    return this._update({ name, source, time, fromRemote: false, edited, customApiKey, customApiKeyCandidate });
  }

  private _update(change: ScriptChange): boolean {
    const updated = the("UserScriptsProvider").updateUserScript(this.script!, change);
    if (!updated) showWarning(`"${this.script!.name}" is no longer among your scripts.`);
    return updated;
  }

  // Script from a URL

  async fetch() {
    this.url = this.url.trim();
    this.errors = isSafeScriptUrl(this.url) ? {} : { url: "Enter a valid URL!" };
    if (this.errors.url) return;
    this.isFetching = true;
    const attempt = ++this._fetchCount;
    const { script, message, success } = await UserScriptModel.fromURL(this.url);
    // The user has changed the URL meanwhile.
    if (attempt !== this._fetchCount) return;
    runInAction(() => {
      this.isFetching = false;
      if (!script) return;
      this.fetchedScript = script;
      this._sidesWarnedAboutKey.delete("remote");
    });
    if (!this.script) {
      if (success) showSuccess(message);
      else showWarning(message || "An unknown error occurred during fetch.");
    } else if (script) {
      this._showVersionResult(script.version, this.script);
    } else {
      log(`An error occurred while checking for update for script ${this.script.name}: ${message}`);
      showWarning(message || "An unknown error occurred while checking for update.");
    }
  }

  private _showVersionResult(version: string, { version: current }: UserScriptModel) {
    const isNewer = UserScriptModel.isNewerVersion(version, current);
    const text = isNewer
      ? `Newer version found: ${version}\nPlease review changes and save!`
      : `No newer version found. Current: ${current}`;
    log(text);
    if (isNewer) showSuccess(text);
    else showWarning(text);
  }

  private _cancelFetch() {
    this._fetchCount++;
    this.isFetching = false;
  }

  clear() {
    this._cancelFetch();
    this.url = "";
    this.fetchedScript = null;
    this.errors = {};
    this._sidesWarnedAboutKey.delete("remote");
    if (this.script) this._sidesWarnedAboutKey.delete("manual");
  }

  /** Stores the fetched script. */
  async saveFetchedScript() {
    const { fetchedScript, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    if (!fetchedScript || this._warnIfReadOnly() || this._warnAboutMissingKey()) return;
    if (!(await this._confirmGrantedAccess(fetchedScript.grants))) return;
    if (this.script) {
      const { name, time, source, url } = fetchedScript;
      const change = { name, time, source, fromRemote: true, edited: false, customApiKey, customApiKeyCandidate };
      if (!this._update(url === null ? change : { ...change, url })) return;
      showSuccess("Script successfully updated!");
    } else {
      Object.assign(fetchedScript, { customApiKey, customApiKeyCandidate });
      if (!this._add(fetchedScript)) return;
      showSuccess("Script successfully added!");
    }
    this._close();
  }
}
