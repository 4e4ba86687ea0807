import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import type { PageScript } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { saveUnreadableTextToFile } from "../../services/stored_list.ts";
import { onClientHiddenOrClosed } from "../../utils/client_leave.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { boolOrUndefined, JsonError, JsonObject, readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, keepOutOfLogs } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { showDialog } from "../navigation.ts";
import { exampleScriptURLs } from "./example_scripts.ts";
import { createInstalledVersionsPageScript } from "./installed_scripts.ts";
import { logScriptMessage, reportScriptError, userScriptListStorage } from "./script_storage.ts";
import { apiKeyPlaceholder, UserScriptModel, type UserScriptTime } from "./user_script_model.ts";

const maxLoadAttempts = 5;

/** An edit by the user, or an update from the script's URL. */
export interface ScriptEditOrUpdate {
  name: string;
  time: UserScriptTime;
  source: string;
  /** Whether the source code was loaded from the script's URL. */
  fromRemote: boolean;
  /** Whether the user changed the source code or the name. */
  edited: boolean;
  customApiKey: string;
  customApiKeyCandidate: boolean;
  /** URL from which the script was loaded, where later updates are found. */
  url?: string;
}

/** A script's source code, prepared for web pages. `fallbackSource` is the same with its typographic quotes. */
type AdaptedSourceAndFallback = Pick<PageScript, "source" | "fallbackSource">;

const areEqualIgnoringCase = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** Parses a JSON list of objects. Throws for any other text. */
function parseObjectListOrThrow(text: string): JsonObject[] {
  const list = readJson(text);
  if (!Array.isArray(list)) throw new JsonError("JSON is not a list");
  return list.map((element) => {
    if (element instanceof JsonObject) return element;
    throw new JsonError("an element is not an object");
  });
}

/** Parses a list of scripts. Throws if any of them is damaged. */
export const parseScripts = (text: string) =>
  parseObjectListOrThrow(text).map((element) => UserScriptModel.fromJson(element));

/**
 * The user's userscripts: loads and saves them, checks for updates, and prepares them for web pages. The host receives
 * all enabled scripts as one list (`sync_scripts_with_host.ts`) and runs them in the web pages that they match.
 */
export class UserScriptsProvider {
  /** Scripts, sorted by name. */
  userScriptList: UserScriptModel[] = [];
  userScriptsEnabled = true;
  userScriptsNotifyUpdates = true;
  /** Whether the user has never opened the scripts page. */
  scriptsFirstTime = true;
  /** While all scripts are disabled at once: whether each one was enabled before, by name. Otherwise null. */
  globalDisableState: ReadonlyMap<string, boolean> | null = null;
  /**
   * Whether loading succeeded. While false, nothing is saved, so that a failed load can't overwrite the stored scripts.
   */
  scriptsLoadedCorrectly = false;
  /** Resolves shortly after loading. Changes are saved only from then on. */
  readonly loadCompleter = Promise.withResolvers<void>();

  readonly #getBuiltInPageScripts: () => PageScript[];
  /** The wait between two attempts to load the scripts, and the wait after loading before changes are saved. */
  readonly #retryAndFirstSaveDelays: { retryMs: number; firstSaveDelayMs: number };
  /** The last save that was queued, which may already have ended. The next save starts after it. */
  #lastQueuedSave: Promise<boolean> = Promise.resolve(true);
  /** A queued save that hasn't started yet. Later changes are saved with it. */
  #waitingSave: Promise<boolean> | undefined;
  #runningUpdateCheck: Promise<number> | undefined;
  #safeModeDialogPromise: Promise<unknown> | undefined;
  readonly #adaptedSources = new WeakMap<
    UserScriptModel,
    { source: string; key: string; adaptedSource: AdaptedSourceAndFallback }
  >();

  /** `getBuiltInPageScripts` returns the app's own page scripts, which provide functions for userscripts. */
  constructor(getBuiltInPageScripts: () => PageScript[], delays = { retryMs: 500, firstSaveDelayMs: 2000 }) {
    this.#getBuiltInPageScripts = getBuiltInPageScripts;
    this.#retryAndFirstSaveDelays = delays;
    makeAutoObservable(
      this,
      {
        globalDisableState: observableRef,
        loadCompleter: false,
      },
      { autoBind: true },
    );
    // Starts a waiting save at once when the client is closing.
    onClientHiddenOrClosed(() => {
      if (this.#waitingSave && this.scriptsLoadedCorrectly) unawaited(this._saveUserScriptsToStorage(), "scripts");
    });
  }

  // Loading the stored scripts

  async loadPreferencesAndScripts() {
    try {
      await this._loadSettings();
      await this._loadScriptsOrBackup();
    } catch (error) {
      this._showLoadError(error);
    } finally {
      setTimeout(() => this.loadCompleter.resolve(), this.#retryAndFirstSaveDelays.firstSaveDelayMs);
    }
  }

  private async _loadSettings() {
    this.scriptsLoadedCorrectly = false;
    const firstTime = await prefs.getUserScriptsSectionNeverVisited();
    const enabled = await prefs.getUserScriptsEnabled();
    const notify = await prefs.getUserScriptsNotifyUpdates();
    const storedDisableState = await prefs.getUserScriptsGlobalDisableState();
    runInAction(() => {
      this.scriptsFirstTime = firstTime;
      this.userScriptsEnabled = enabled;
      this.userScriptsNotifyUpdates = notify;
      try {
        this.globalDisableState = storedDisableState === null ? null : parseEnabledStates(storedDisableState);
      } catch (error) {
        logScriptMessage(`Error loading global disable state: ${errorText(error)}`);
      }
    });
  }

  private async _loadScriptsOrBackup() {
    const text = await this._loadStoredListTextWithRetries();
    let loadError: unknown;
    if (text !== null) {
      try {
        this._setLoadedScripts(parseScripts(text), "loadPreferencesAndScripts-existing");
        unawaited(userScriptListStorage.saveBackup(this._toJsonText()), "scripts backup");
        logScriptMessage(`📜 Successfully loaded ${this.userScriptList.length} existing scripts`);
        return;
      } catch (error) {
        loadError = error;
      }
    }

    logScriptMessage("📜 SharedPreferences empty. Attempting Shadow Backup recovery...");
    const unreadableText = await prefs.getUserScriptsList();
    if (unreadableText !== null) await saveUnreadableTextToFile("userscripts_unreadable_list", unreadableText);
    const backupText = await userScriptListStorage.loadBackup();
    if (backupText !== null) {
      try {
        this._setLoadedScripts(parseScripts(backupText), "loadPreferencesAndScripts-backup");
      } catch (error) {
        await saveUnreadableTextToFile("userscripts_unreadable_backup", backupText);
        throw error;
      }
      await userScriptListStorage.saveJsonText(this._toJsonText());
      logScriptMessage(`📜 RECOVERED from Shadow Backup! (${this.userScriptList.length} scripts)`);
      showToast({ text: "Scripts were recovered from backup after unsuccessful DB load!" });
      return;
    }

    if (loadError) throw loadError;
    if (unreadableText !== null) throw new Error("The stored scripts can't be read");
    // Loads the examples at the first start, and also if the app was closed before they were loaded.
    if (currentRunInfo.firstRunThisInstall || this.scriptsFirstTime) {
      logScriptMessage("📜 No scripts were ever stored, loading default scripts");
      this._setLoadedScripts([], "");
      // Doesn't wait for the downloads, so that the app starts quickly.
      unawaited(this.addDefaultScripts(), "example scripts");
    } else {
      throw new Error("Kuvo error in loadPreferencesAndScripts. Scripts are null after app update.");
    }
  }

  /**
   * Loads the stored text, with retries because the settings may be unavailable for a moment. A new installation needs
   * no retries.
   */
  private async _loadStoredListTextWithRetries(): Promise<string | null> {
    const maxAttempts = currentRunInfo.firstRunThisInstall ? 1 : maxLoadAttempts;
    for (let attempt = 1; ; attempt++) {
      const text = await userScriptListStorage.loadJsonText();
      if (text !== null && attempt > 1) logScriptMessage(`📜 Load succeeded on attempt ${attempt}`);
      if (text !== null) return text;
      if (attempt === maxAttempts) {
        logScriptMessage(`📜 Load failed after ${maxAttempts} attempts`);
        return null;
      }
      await new Promise((done) => setTimeout(done, this.#retryAndFirstSaveDelays.retryMs));
    }
  }

  private _setLoadedScripts(scripts: UserScriptModel[], context: string) {
    const list: UserScriptModel[] = [];
    for (const script of scripts) this._addScriptUnlessNameTaken(list, script, context);
    this.userScriptList = list;
    this._sortScriptsByName();
    this._checkForCustomApiKeyCandidates();
    this.scriptsLoadedCorrectly = true;
  }

  private _showLoadError(error: unknown) {
    const problem = `error in loadPreferencesAndScripts. Error: ${errorText(error)}`;
    logScriptMessage(problem);
    logErrorToCrashlytics(`UserScriptsProvider: ${problem}`, error);
    showDialog("UserScriptsLoadErrorDialog", { problemKind: "load" });
  }

  // Saving the scripts

  private _toJsonText() {
    return writeJson(this.userScriptList);
  }

  /**
   * Queues a save, which writes the list as it is at that time. Resolves to false if it fails; the user has then seen a
   * message.
   */
  private _queueSave(): Promise<boolean> {
    if (this.#waitingSave) return this.#waitingSave;
    const save = Promise.all([this.#lastQueuedSave, this.loadCompleter.promise]).then(() => {
      this.#waitingSave = undefined;
      return this._saveUserScriptsToStorage();
    });
    this.#lastQueuedSave = save;
    this.#waitingSave = save;
    return save;
  }

  private async _saveUserScriptsToStorage(): Promise<boolean> {
    if (!this.scriptsLoadedCorrectly) {
      logScriptMessage("🛑 SAFE LOCK: app was not initialized correctly.");
      unawaited(this.showSafeModeWarning(), "scripts warning");
      return false;
    }
    try {
      this._checkForCustomApiKeyCandidates();
      const text = this._toJsonText();
      unawaited(userScriptListStorage.saveBackup(text), "scripts backup");
      await userScriptListStorage.saveJsonText(text);
      return true;
    } catch (error) {
      reportScriptError(`Kuvo error saving userscripts. Error: ${errorText(error)}`, error);
      this._showSaveError(error);
      return false;
    }
  }

  private _showSaveError(error: unknown) {
    // Explains the error "refused", which occurs only if the text is too large for one message to the host.
    const text = hasErrorKind(error, "refused")
      ? "Together they are larger than 48 MB. Remove some, or your latest changes are lost when the app closes."
      : `${errorText(error)}. Your latest changes are lost when the app closes.`;
    const title = "Your scripts couldn't be saved\n";
    showToast({ title, text, color: toastPalette.red, seconds: 8, subject: "saving userscripts" });
  }

  private async _saveOrThrow() {
    if (!(await this._queueSave())) throw new Error("The scripts could not be stored");
  }

  /** Loads the stored scripts. Resolves to null if there are none or if they can't be decoded. */
  getUserScriptsAsJsonString(): Promise<string | null> {
    return userScriptListStorage.loadJsonText();
  }

  /** Warns that scripts aren't saved at the moment, and offers to reset them. */
  async showSafeModeWarning() {
    this.#safeModeDialogPromise ??= the("Navigation").openDialog("UserScriptsLoadErrorDialog", {
      problemKind: "locked",
    });
    const choice = await this.#safeModeDialogPromise;
    // Several calls may wait for the same dialog. Only the first of them handles the user's choice.
    if (!this.#safeModeDialogPromise) return;
    this.#safeModeDialogPromise = undefined;
    if (choice === "reset") await this.forceResetScripts();
  }

  /** Deletes all scripts and adds the examples. */
  async forceResetScripts() {
    this.userScriptList = [];
    this.scriptsLoadedCorrectly = true;
    await this.addDefaultScripts();
    await this._queueSave();
    showToast({ text: "Scripts have been reset to defaults" });
  }

  // Settings for userscripts

  setUserScriptsEnabled(value: boolean) {
    this.userScriptsEnabled = value;
    unawaited(prefs.setUserScriptsEnabled(value), "userscripts switch");
    this._saveInBackground();
  }
  setUserScriptsNotifyUpdates(value: boolean) {
    this.userScriptsNotifyUpdates = value;
    unawaited(prefs.setUserScriptsNotifyUpdates(value), "userscripts switch");
  }
  changeScriptsFirstTime(value: boolean) {
    this.scriptsFirstTime = value;
    if (value) return;
    // Saves the list, because after this change the app treats a missing list as lost data and no longer as a first
    // start.
    this._saveInBackground();
    unawaited(prefs.setUserScriptsSectionNeverVisited(), "userscripts switch");
  }

  private _saveInBackground() {
    unawaited(this._queueSave(), "scripts");
  }

  // Adding, changing and removing single scripts

  /** Returns whether another script has this name, ignoring case. */
  isNameTaken(name: string, owner?: UserScriptModel): boolean {
    return this.userScriptList.some((script) => script !== owner && areEqualIgnoringCase(script.name, name));
  }

  /** Adds a script unless its name is taken. Returns whether it was added. */
  private _addScriptUnlessNameTaken(list: UserScriptModel[], script: UserScriptModel, context: string): boolean {
    if (list.some(({ name }) => areEqualIgnoringCase(name, script.name))) {
      logScriptMessage(`📜 Script '${script.name}' already exists in list, skipping (context: ${context})`);
      return false;
    }
    list.push(script);
    return true;
  }

  private _sortScriptsByName() {
    const getSortKey = ({ name }: UserScriptModel) => name.toLowerCase();
    this.userScriptList = this.userScriptList
      .slice()
      .sort((a, b) => (getSortKey(a) < getSortKey(b) ? -1 : getSortKey(a) > getSortKey(b) ? 1 : 0));
  }

  /** Updates for each script whether its source code contains the placeholder for an API key. */
  private _checkForCustomApiKeyCandidates() {
    for (const script of this.userScriptList) script.customApiKeyCandidate = script.source.includes(apiKeyPlaceholder);
  }

  /** Returns the name, with a number added if another script already has it. */
  private _getUniqueScriptName(name: string, owner?: UserScriptModel): string {
    let uniqueName = name;
    for (let count = 1; this.isNameTaken(uniqueName, owner); count++) uniqueName = `${name} (${count})`;
    return uniqueName;
  }

  /** Adds a script. Returns false without adding it if the name is taken. */
  addUserScriptByModel(script: UserScriptModel): boolean {
    if (!this._addScriptUnlessNameTaken(this.userScriptList, script, "addUserScriptByModel")) return false;
    this._invalidateGlobalDisable();
    this._sortScriptsByName();
    this._saveInBackground();
    return true;
  }

  /**
   * Applies an edit or an update to a script. Returns false without changes if the script isn't in the list, or if the
   * user chose another script's name. An update with a taken name gets a number added.
   */
  updateUserScript(editedScript: UserScriptModel, change: ScriptEditOrUpdate): boolean {
    const script = this.userScriptList.find((candidate) => candidate.name === editedScript.name);
    if (!script || (!change.fromRemote && this.isNameTaken(change.name, script))) return false;
    this._invalidateGlobalDisable();
    const { fromRemote, ...fields } = change;
    const oldStatus = editedScript.updateStatus;
    script.update({
      ...fields,
      name: this._getUniqueScriptName(change.name, script),
      matches: UserScriptModel.tryGetMatches(change.source),
      updateStatus: fromRemote ? "upToDate" : oldStatus === "noRemote" || !change.edited ? oldStatus : "localModified",
    });
    this._sortScriptsByName();
    this._saveInBackground();
    return true;
  }

  removeUserScript(script: UserScriptModel) {
    this._invalidateGlobalDisable();
    this.userScriptList = this.userScriptList.filter((other) => other !== script);
    this._saveInBackground();
  }

  /** Removes all scripts. */
  wipe() {
    this._invalidateGlobalDisable();
    this.userScriptList = [];
    this._saveInBackground();
  }

  changeUserScriptEnabled(script: UserScriptModel, enabled: boolean) {
    this._invalidateGlobalDisable();
    if (this.userScriptList.includes(script)) script.enabled = enabled;
    this._saveInBackground();
  }

  /** Removes the API keys that the former user entered for single scripts. */
  clearCustomApiKeys() {
    const scriptsWithKey = this.userScriptList.filter(({ customApiKey }) => customApiKey !== "");
    for (const script of scriptsWithKey) script.customApiKey = "";
    if (scriptsWithKey.length > 0) this._saveInBackground();
  }

  /** Disables all scripts, or restores the state that they had before. */
  toggleGlobalDisable() {
    const states = this.globalDisableState;
    if (states) {
      for (const script of this.userScriptList) script.enabled = states.get(script.name) ?? script.enabled;
      this._storeStatesBeforeGlobalDisable(null);
    } else {
      this._storeStatesBeforeGlobalDisable(new Map(this.userScriptList.map(({ name, enabled }) => [name, enabled])));
      for (const script of this.userScriptList) script.enabled = false;
    }
    this._saveInBackground();
  }

  private _storeStatesBeforeGlobalDisable(states: ReadonlyMap<string, boolean> | null) {
    this.globalDisableState = states;
    unawaited(prefs.setUserScriptsGlobalDisableState(states ? writeJson(states) : ""), "global disable");
  }

  /** Ends "disable all" after a manual change, so that earlier states are no longer restored. */
  private _invalidateGlobalDisable() {
    if (!this.globalDisableState) return;
    this._storeStatesBeforeGlobalDisable(null);
    showToast({ text: "Global disable reset due to manual changes", color: toastPalette.orange, seconds: 4 });
  }

  // Adding many scripts: examples, imports and backups

  /** Adds missing examples. With `overwriteExisting`, existing examples are replaced with fresh copies. */
  async addDefaultScripts(overwriteExisting = false): Promise<{ added: number; failed: number; removed: number }> {
    const urls = exampleScriptURLs().filter((url) => url !== null);
    const fetchResults = await Promise.all(urls.map((url) => UserScriptModel.fromURL(url, { isExample: true })));
    const scripts = fetchResults.flatMap(({ script }) => script ?? []);
    const removedCount = overwriteExisting ? this._removeExamplesReplacedBy(scripts) : 0;
    const addedCount = this._addScriptsUnlessNamesTaken(scripts, "addDefaultScripts");
    // Without examples, saves the empty list, so that the next start doesn't search for a missing list.
    if (addedCount + removedCount > 0 || urls.length === 0) await this._queueSave();
    return { added: addedCount, failed: urls.length - scripts.length, removed: removedCount };
  }

  /** Removes the examples of which there is a fresh copy, and returns their number. All other examples stay. */
  private _removeExamplesReplacedBy(freshCopies: readonly UserScriptModel[]): number {
    const countBefore = this.userScriptList.length;
    const isReplaced = (script: UserScriptModel) =>
      script.isExample && freshCopies.some(({ name, url }) => name === script.name || url === script.url);
    this.userScriptList = this.userScriptList.filter((script) => !isReplaced(script));
    return countBefore - this.userScriptList.length;
  }

  private _addScriptsUnlessNamesTaken(scripts: UserScriptModel[], context: string): number {
    const addedCount = scripts.filter((script) =>
      this._addScriptUnlessNameTaken(this.userScriptList, script, context),
    ).length;
    this._sortScriptsByName();
    this._checkForCustomApiKeyCandidates();
    return addedCount;
  }

  /** Replaces all scripts with the given ones, or adds them under unused names. Rejects if they can't be saved. */
  async importScriptsFromList(overwrite: boolean, scripts: readonly UserScriptModel[]) {
    if (overwrite) this.userScriptList = [];
    for (const script of scripts) {
      if (!overwrite) script.name = this._getUniqueScriptName(script.name);
      this._addScriptUnlessNameTaken(
        this.userScriptList,
        script,
        `importScriptsFromList-${overwrite ? "overwrite" : "append"}`,
      );
    }
    this._sortScriptsByName();
    this.scriptsLoadedCorrectly = true;
    await this._saveOrThrow();
  }

  /**
   * Restores scripts from an online backup, leaving out damaged ones. Throws without changes if the text is no list.
   * Backups contain no API keys: the user's own scripts keep their current keys, and another player's scripts
   * (`defaultToDisabled`) get none.
   */
  async restoreScriptsFromServerSave(overwrite: boolean, text: string, defaultToDisabled = false) {
    const elements = parseObjectListOrThrow(text);
    const scripts = elements.flatMap((element) => {
      try {
        return [UserScriptModel.fromJson(element)];
      } catch (error) {
        const action = overwrite ? "parsing server script on overwrite" : "adding server userscript";
        reportScriptError(`Kuvo error at ${action}. Error: ${errorText(error)}`, error);
        return [];
      }
    });
    if (elements.length > 0 && scripts.length === 0) throw new Error("None of the scripts can be read");
    const apiKeysByName = new Map(
      this.userScriptList.map(({ name, customApiKey }) => [name.toLowerCase(), customApiKey]),
    );
    for (const script of scripts) {
      if (defaultToDisabled) Object.assign(script, { enabled: false, customApiKey: "" });
      else script.customApiKey ||= apiKeysByName.get(script.name.toLowerCase()) ?? "";
    }
    this._invalidateGlobalDisable();
    if (overwrite) this.userScriptList = [];
    this._addScriptsUnlessNamesTaken(scripts, `restoreScriptsFromServerSave-${overwrite ? "overwrite" : "merge"}`);
    this.scriptsLoadedCorrectly = true;
    await this._saveOrThrow();
  }

  // Checking for new versions

  /**
   * Checks all scripts for newer versions. Simultaneous calls share one check. Returns the number of scripts with a new
   * version.
   */
  checkForUpdates(): Promise<number> {
    this.#runningUpdateCheck ??= this._checkAllScripts().finally(() => {
      this.#runningUpdateCheck = undefined;
    });
    return this.#runningUpdateCheck;
  }

  private async _checkAllScripts(): Promise<number> {
    await this.loadCompleter.promise;
    const canCheckForUpdate = ({ url, updateStatus }: UserScriptModel) =>
      url !== null && updateStatus !== "localModified" && updateStatus !== "noRemote";
    const scripts = this.userScriptList.filter(canCheckForUpdate);
    if (scripts.length === 0) return 0;
    let newVersionCount = 0;
    let hasStatusChanged = false;
    const checkScript = async (script: UserScriptModel) => {
      const oldStatus = script.updateStatus;
      script.setUpdating();
      const newStatus = await script.checkUpdateStatus();
      // Keeps the status of an update that was found before if its URL is unavailable now.
      const status = newStatus === "error" && oldStatus === "updateAvailable" ? oldStatus : newStatus;
      // Discards the result if the user has edited the script during the check.
      if (script.updateStatus !== "updating") return;
      if (status === "updateAvailable") newVersionCount++;
      if (status !== oldStatus) hasStatusChanged = true;
      runInAction(() => {
        script.updateStatus = status;
      });
    };
    await Promise.all(scripts.map(checkScript));
    if (hasStatusChanged) await this._queueSave();
    return newVersionCount;
  }

  // Preparing scripts for web pages

  /**
   * Returns the page scripts for all web pages: the app's own, and the enabled userscripts with the API key filled in.
   * Empty while userscripts are disabled.
   */
  getAppAndEnabledUserScripts(apiKey: string): PageScript[] {
    if (!this.userScriptsEnabled) return [];
    const enabledScripts = this.userScriptList.filter(({ enabled }) => enabled);
    const scripts = enabledScripts.map((script) => {
      const { name, time, urlPatterns: addresses } = script;
      return { name, ...this._getAdaptedSourceAndFallback(script, apiKey), runAt: time, ...addresses };
    });
    return [...this.#getBuiltInPageScripts(), ...scripts, createInstalledVersionsPageScript(this.userScriptList)];
  }

  private _getAdaptedSourceAndFallback(script: UserScriptModel, apiKey: string): AdaptedSourceAndFallback {
    const { source, customApiKey } = script;
    const key = customApiKey || apiKey;
    const cachedSource = this.#adaptedSources.get(script);
    if (cachedSource?.source === source && cachedSource.key === key) return cachedSource.adaptedSource;
    keepOutOfLogs(key);
    const adaptedSource: AdaptedSourceAndFallback = { source: this.adaptSource(key, source) };
    // Adds the script with its typographic quotes, which runs if replacing them has broken the script: a replaced quote
    // inside a text could end that text.
    if (/[“”‘’]/.test(source)) adaptedSource.fallbackSource = wrapAndInsertApiKey(key, source);
    this.#adaptedSources.set(script, { source, key, adaptedSource });
    return adaptedSource;
  }

  /**
   * Prepares source code for web pages: encloses it in a function, fills in the API key, and replaces the typographic
   * quotes that phones type.
   */
  adaptSource(apiKey: string, source: string): string {
    return wrapAndInsertApiKey(apiKey, source).replace(/[“”]/g, '"').replace(/[‘’]/g, "'");
  }

  getActiveScriptsForUrl(url: string): UserScriptModel[] {
    return this.userScriptsEnabled ? this.userScriptList.filter((script) => script.shouldInject(url)) : [];
  }
}

/**
 * Encloses a script in a function and fills in the API key. The line break before "}" is needed if the script ends with
 * a comment.
 */
const wrapAndInsertApiKey = (apiKey: string, source: string) =>
  `(function() {${source.replaceAll(apiKeyPlaceholder, () => apiKey)}\n}());`;

function parseEnabledStates(text: string): ReadonlyMap<string, boolean> {
  const states = new Map<string, boolean>();
  for (const [name, value] of readJsonObject(text)) {
    const enabled = boolOrUndefined(value);
    if (enabled === undefined) throw new JsonError("not true or false");
    states.set(name, enabled);
  }
  return states;
}
