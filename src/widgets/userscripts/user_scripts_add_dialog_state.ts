import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { tryParseHeader } from "../../providers/userscripts/script_header.ts";
import {
  apiKeyPlaceholder,
  isSafeScriptUrl,
  UserScriptModel,
  type UserScriptTime,
} from "../../providers/userscripts/user_script_model.ts";
import type { ScriptEditOrUpdate } from "../../providers/userscripts/user_scripts_provider.ts";
import { openDraft } from "../../services/drafts.ts";
import { errorText, log } from "../../utils/log.ts";
import { isLateEnoughToAnswer } from "../../utils/pause.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { findMissingFunctions } from "./missing_functions.ts";

type ScriptDialogTab = "manual" | "remote";
type ScriptTextFieldName = "name" | "source" | "url";

/** A smaller dialog above the script dialog. */
export type OverlayDialog =
  | { is: "key" }
  | { is: "aboutKeys" }
  | { is: "discard" }
  | { is: "grants"; grants: string[]; answer(allowed: boolean): void };

/** Unsaved input, kept in the session storage. API keys aren't stored. */
type ScriptDraft = Pick<UserScriptsAddDialogState, "name" | "source" | "time" | "url">;

const fileNameInUrlPattern = /([^/?#]+)\/?(?:[?#].*)?$/;
const noHeaderWarning = "No header was found in the script, it will be injected in all pages!";
const nameTakenError = "Script name already taken!";

const showWarningToast = (text: string, seconds = 4) => showToast({ text, color: toastPalette.orange, seconds });
const showSuccessToast = (text: string) => void showToast({ text, color: toastPalette.green, seconds: 4 });

/** State of the dialog that adds or edits a userscript. */
export class UserScriptsAddDialogState {
  /** The edited script, or undefined for a new one. */
  readonly script: UserScriptModel | undefined;
  selectedTab: ScriptDialogTab;
  name: string;
  source: string;
  /** When the script runs: before the web page's own scripts, or after the web page has loaded. */
  time: UserScriptTime;
  url: string;
  customApiKey: string;
  /** Script loaded from the URL. It is stored only after the user has reviewed it. */
  fetchedScript: UserScriptModel | null = null;
  isFetching = false;
  errors: Partial<Record<ScriptTextFieldName, string>> = {};
  overlayDialog: OverlayDialog | null = null;
  readonly #draft;
  readonly #deleteDraftAndClose: () => void;
  readonly #initialInputJson: string;
  /** Tabs in which the user was warned that the script gets the app's API key, or has set another key. */
  readonly #dialogTabsWarnedAboutKey = new Set<ScriptDialogTab>();
  /** By `performance.now()`. */
  #keyWarningShownAt = Number.NEGATIVE_INFINITY;
  #latestFetchNumber = 0;
  #closeKeyWarning: (() => void) | undefined;

  constructor({ script, url, close }: { script?: UserScriptModel; url?: string; close(): void }) {
    this.script = script;
    this.selectedTab = url === undefined ? "manual" : "remote";
    this.name = script?.name ?? "";
    this.source = script?.source ?? "";
    this.time = script?.time ?? "end";
    this.url = url ?? script?.url ?? "";
    this.customApiKey = script?.customApiKey ?? "";
    this.#initialInputJson = this._currentInputJson;
    this.#draft = openDraft<ScriptDraft>(
      `script ${url ?? this.name}`,
      `Script ${this.name}`,
      this.source,
      ({ source }) => source,
    );
    this.#deleteDraftAndClose = () => {
      this.#draft.delete();
      close();
    };
    Object.assign(this, this.#draft.restoredInput);
    makeAutoObservable(
      this,
      {
        script: false,
        fetchedScript: observableRef,
        overlayDialog: observableRef,
      },
      { autoBind: true },
    );
  }

  private get _currentInputJson() {
    return JSON.stringify([this.name, this.source, this.time, this.url, this.customApiKey]);
  }
  get hasUnsavedInput(): boolean {
    return this._currentInputJson !== this.#initialInputJson;
  }

  private get _sourceCodeOnSelectedTab(): string {
    return this.selectedTab === "remote" && this.fetchedScript ? this.fetchedScript.source : this.source;
  }
  /** Whether the shown script contains the placeholder for an API key. */
  get usesApiKey(): boolean {
    return this._sourceCodeOnSelectedTab.includes(apiKeyPlaceholder);
  }
  /** File names of the libraries that the shown script requires. The app doesn't load them. */
  get unsupportedLibraries(): string[] {
    const addresses = tryParseHeader(this._sourceCodeOnSelectedTab)?.requires ?? [];
    return addresses
      .filter((address) => address !== "")
      .map((address) => fileNameInUrlPattern.exec(address)?.[1] ?? address);
  }
  /** Names of the functions that the shown script uses, but that the app doesn't offer. */
  get missingFunctions(): string[] {
    return findMissingFunctions(this._sourceCodeOnSelectedTab);
  }

  selectTab(tab: ScriptDialogTab) {
    this.selectedTab = tab;
  }
  setTextField(field: ScriptTextFieldName, text: string) {
    if (field === "url") this._cancelFetch();
    if (field === "source") this._updateInjectionTimeFromHeader(text);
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
  private _updateInjectionTimeFromHeader(source: string) {
    const time = UserScriptModel.readInjectionTime(source);
    if (time !== UserScriptModel.readInjectionTime(this.source)) this.time = time;
  }
  /** Opens a smaller dialog above the script dialog. Null closes it. */
  setOverlayDialog(dialog: OverlayDialog | null) {
    if (dialog) this.#closeKeyWarning?.();
    this.overlayDialog = dialog;
  }

  /** Stores the input in the session storage, because the browser may reload or unload the app in the background. */
  saveInputAsDraft() {
    if (!this.hasUnsavedInput) return;
    const { name, source, time, url } = this;
    this.#draft.save({ name, source, time, url });
  }

  /** Closes the dialog, but asks first if there are unsaved changes. */
  requestClose() {
    if (this.hasUnsavedInput) this.overlayDialog = { is: "discard" };
    else this.closeWithoutSaving();
  }
  closeWithoutSaving() {
    this.#closeKeyWarning?.();
    this.#deleteDraftAndClose();
  }

  setCustomApiKey(key: string) {
    this.customApiKey = key.trim();
    // Suppresses the warning about the app's own key, because the user has seen the key field.
    this.#dialogTabsWarnedAboutKey.add(this.selectedTab);
    this.overlayDialog = null;
  }

  /** Label of the button that saves the script. */
  get submitLabel() {
    if (this.selectedTab === "manual") return this.script ? "Save" : "Add";
    return this.script ? "Update" : "Load";
  }

  /**
   * Warns once for each tab that a script without a key of its own gets the app's API key. Returns true if the user has
   * to press the button again to save the script.
   */
  private _warnIfScriptGetsAppKey(): boolean {
    if (!isLateEnoughToAnswer(this.#keyWarningShownAt) && this.customApiKey === "") return true;
    this.#closeKeyWarning?.();
    if (!this.usesApiKey || this.customApiKey !== "" || this.#dialogTabsWarnedAboutKey.has(this.selectedTab))
      return false;
    this.#dialogTabsWarnedAboutKey.add(this.selectedTab);
    this.#keyWarningShownAt = performance.now();
    this.#closeKeyWarning = showWarningToast(
      `This script uses an API key.\n\nUnless you specify a custom one for it, your Zendra Kuvo API key will be used!\n\nPress 'Set API Key' to configure or '${this.submitLabel}' again to proceed without one.`,
      10,
    );
    return true;
  }

  private async _confirmPermissions(grants: readonly string[]): Promise<boolean> {
    const requestedGrants = grants.map((grant) => grant.trim()).filter((grant) => grant !== "" && grant !== "none");
    if (requestedGrants.length === 0) return true;
    const isAllowed = await new Promise<boolean>((answer) =>
      this.setOverlayDialog({ is: "grants", grants: requestedGrants, answer }),
    );
    this.setOverlayDialog(null);
    return isAllowed;
  }

  /** Returns true and shows a warning if the stored scripts couldn't be loaded. Changes wouldn't be saved then. */
  private _warnIfScriptsNotLoaded(): boolean {
    const scriptsProvider = the("UserScriptsProvider");
    if (scriptsProvider.scriptsLoadedCorrectly) return false;
    unawaited(scriptsProvider.showSafeModeWarning(), "scripts warning");
    return true;
  }

  // Tab "manual": the user types or pastes the script.

  /** Returns whether the name and the source are valid, and shows the errors below their fields. */
  private _validateInput(): boolean {
    this.name = this.name.trim();
    const newErrors: typeof this.errors = {};
    if (this.name === "") newErrors.name = "Enter a valid name!";
    else if (the("UserScriptsProvider").isNameTaken(this.name, this._storedScript)) newErrors.name = nameTakenError;
    if (this.source.trim() === "") newErrors.source = "Cannot be empty!";
    this.errors = newErrors;
    return !newErrors.name && !newErrors.source;
  }

  private get _storedScript() {
    return the("UserScriptsProvider").userScriptList.find(({ name }) => name === this.script?.name);
  }

  async saveTypedScript() {
    if (!this._validateInput() || this._warnIfScriptsNotLoaded()) return;
    const header = tryParseHeader(this.source);
    const newScript = this.script ? null : this._parseTypedScriptOrWarn();
    if (newScript === undefined || this._warnIfScriptGetsAppKey()) return;
    if (!(await this._confirmPermissions(header?.grants ?? []))) return;
    const isSaved = newScript ? this._addScriptUnlessNameTaken(newScript) : this._updateStoredScriptFromInput();
    if (!isSaved) return;
    if (!header) showToast({ text: noHeaderWarning, color: toastPalette.orange, seconds: 4 });
    this.#deleteDraftAndClose();
  }

  /** Returns a new script from the input, not stored yet. If its header is invalid, warns and returns undefined. */
  private _parseTypedScriptOrWarn(): UserScriptModel | undefined {
    const { name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const options = { name, source, time, customApiKey, customApiKeyCandidate };
    const header = tryParseHeader(source);
    try {
      return UserScriptModel.fromMetaMap(header ?? { name, source }, { ...options, manuallyEdited: !header });
    } catch (error) {
      showWarningToast(`Error parsing script: ${errorText(error)}`);
      return undefined;
    }
  }

  private _addScriptUnlessNameTaken(script: UserScriptModel): boolean {
    const isAdded = the("UserScriptsProvider").addUserScriptByModel(script);
    if (!isAdded)
      showWarningToast(`${nameTakenError}\n\nYou already have "${script.name}": edit or remove that one first.`);
    return isAdded;
  }

  private _updateStoredScriptFromInput(): boolean {
    const { script, name, source, time, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    const edited = script!.edited || source !== script!.source || name !== script!.name;
    return this._updateStoredScript({
      name,
      source,
      time,
      fromRemote: false,
      edited,
      customApiKey,
      customApiKeyCandidate,
    });
  }

  private _updateStoredScript(change: ScriptEditOrUpdate): boolean {
    const isUpdated = the("UserScriptsProvider").updateUserScript(this.script!, change);
    if (!isUpdated) showWarningToast(`"${this.script!.name}" is no longer among your scripts.`);
    return isUpdated;
  }

  // Tab "remote": the script is fetched from a URL.

  async fetchScript() {
    this.url = this.url.trim();
    this.errors = isSafeScriptUrl(this.url) ? {} : { url: "Enter a valid URL!" };
    if (this.errors.url) return;
    this.isFetching = true;
    const fetchNumber = ++this.#latestFetchNumber;
    const { script, message, success } = await UserScriptModel.fromURL(this.url);
    // Ignores the response if the user has changed the URL meanwhile.
    if (fetchNumber !== this.#latestFetchNumber) return;
    runInAction(() => {
      this.isFetching = false;
      if (!script) return;
      this.fetchedScript = script;
      this.#dialogTabsWarnedAboutKey.delete("remote");
    });
    if (!this.script) {
      if (success) showSuccessToast(message);
      else showWarningToast(message || "An unknown error occurred during fetch.");
    } else if (script) {
      this._showVersionResult(script.version, this.script);
    } else {
      log(`An error occurred while checking for update for script ${this.script.name}: ${message}`);
      showWarningToast(message || "An unknown error occurred while checking for update.");
    }
  }

  private _showVersionResult(fetchedVersion: string, { version: currentVersion }: UserScriptModel) {
    const isNewer = UserScriptModel.isNewerVersion(fetchedVersion, currentVersion);
    const text = isNewer
      ? `Newer version found: ${fetchedVersion}\nPlease review changes and save!`
      : `No newer version found. Current: ${currentVersion}`;
    log(text);
    if (isNewer) showSuccessToast(text);
    else showWarningToast(text);
  }

  private _cancelFetch() {
    this.#latestFetchNumber++;
    this.isFetching = false;
  }

  /** Empties the URL field and removes the fetched script from the dialog. Stored scripts don't change. */
  clearUrlAndFetchedScript() {
    this._cancelFetch();
    this.url = "";
    this.fetchedScript = null;
    this.errors = {};
    this.#dialogTabsWarnedAboutKey.delete("remote");
    if (this.script) this.#dialogTabsWarnedAboutKey.delete("manual");
  }

  /** Stores the fetched script. */
  async saveFetchedScript() {
    const { fetchedScript, customApiKey, usesApiKey: customApiKeyCandidate } = this;
    if (!fetchedScript || this._warnIfScriptsNotLoaded() || this._warnIfScriptGetsAppKey()) return;
    if (!(await this._confirmPermissions(fetchedScript.grants))) return;
    if (this.script) {
      const { name, time, source, url } = fetchedScript;
      const scriptChange = { name, time, source, fromRemote: true, edited: false, customApiKey, customApiKeyCandidate };
      if (!this._updateStoredScript(url === null ? scriptChange : { ...scriptChange, url })) return;
      showSuccessToast("Script successfully updated!");
    } else {
      Object.assign(fetchedScript, { customApiKey, customApiKeyCandidate });
      if (!this._addScriptUnlessNameTaken(fetchedScript)) return;
      showSuccessToast("Script successfully added!");
    }
    this.#deleteDraftAndClose();
  }
}
