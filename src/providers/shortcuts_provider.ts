import { action, isObservable, makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../config/registry.ts";
import { appForumShortcutName, predefinedShortcutsByColor } from "../models/shortcuts/predefined_shortcuts.ts";
import { type EditableShortcutFields, Shortcut } from "../models/shortcuts/shortcut.ts";
import { platform } from "../platform/platform.ts";
import { getGameUrl } from "../services/open_link.ts";
import { prefs } from "../services/prefs.ts";
import { completeTypedAddress } from "../services/secure_address.ts";
import { getShortcutAddress } from "../services/shortcut_address.ts";
import { readEntriesSavingUnreadable } from "../services/stored_list.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Black, which older versions stored for an icon without a colour of its own. */
const legacyNoColorCode = 0xff000000;

/** Holds the app's built-in shortcuts and the user's active shortcuts, the latter in the user's order. */
export class ShortcutsProvider {
  /** What a shortcut's tile shows: "both", "icon" or "text". */
  shortcutTile = "both";
  /** How the dashboard arranges the shortcut tiles: "carousel", "grid" or "gridcarousel". */
  shortcutMenu = "carousel";
  private _builtInShortcuts: readonly Shortcut[] = [];
  private _activeShortcuts: readonly Shortcut[] = [];
  #loadPromise: Promise<void>;
  #isLoaded = false;
  /** The active shortcuts as they were last stored. Prevents writes that change nothing. */
  #lastStoredShortcuts = "";

  constructor() {
    makeAutoObservable<this, "_builtInShortcuts" | "_activeShortcuts">(
      this,
      {
        _builtInShortcuts: observableRef,
        _activeShortcuts: observableRef,
      },
      { autoBind: true },
    );
    this.#loadPromise = this._initializeStockShortcuts();
    unawaited(this.#loadPromise, "shortcuts");
  }

  /** The app's built-in shortcuts. Empty until the first load is done. */
  get allShortcuts(): readonly Shortcut[] {
    return this._builtInShortcuts;
  }
  get activeShortcuts(): readonly Shortcut[] {
    return this._activeShortcuts;
  }

  activateShortcut(shortcut: Shortcut) {
    if (this._activeShortcuts.includes(shortcut)) return;
    const activeShortcut = makeShortcutObservable(shortcut);
    activeShortcut.active = true;
    this._activeShortcuts = [...this._activeShortcuts, activeShortcut];
    this._saveChangedShortcuts();
  }

  /**
   * Removes a shortcut from the active ones and undoes the user's changes to it. A shortcut that the user created
   * is deleted.
   */
  deactivateShortcut(shortcut: Shortcut) {
    resetAndMarkInactive(shortcut);
    this._activeShortcuts = this._activeShortcuts.filter((one) => one !== shortcut);
    this._saveChangedShortcuts();
  }

  /** Moves an active shortcut. `newIndex` is its position in the list without the shortcut itself. */
  reorderShortcut(shortcut: Shortcut, oldIndex: number, newIndex: number) {
    this._activeShortcuts = this._activeShortcuts.toSpliced(oldIndex, 1).toSpliced(newIndex, 0, shortcut);
    this._saveChangedShortcuts();
  }

  editShortcut(shortcut: Shortcut, appearance: EditableShortcutFields) {
    if (!this._activeShortcuts.includes(shortcut)) throw new Error(`The shortcut ${shortcut.name} is not active`);
    Object.assign(shortcut, appearance, { nickname: appearance.name });
    this._saveChangedShortcuts();
  }

  /** Removes all active shortcuts, as `deactivateShortcut` does with one. */
  wipeAllShortcuts() {
    this._activeShortcuts.forEach(resetAndMarkInactive);
    this._activeShortcuts = [];
    this._saveChangedShortcuts();
  }

  changeShortcutTile(style: string) {
    this.shortcutTile = style;
    unawaited(prefs.setShortcutTile(style), "shortcut tile");
  }

  changeShortcutMenu(style: string) {
    this.shortcutMenu = style;
    unawaited(prefs.setShortcutMenu(style), "shortcut menu");
  }

  /** Returns the web address that a shortcut opens, with the ids of the user, their faction and company filled in. */
  getAddress(shortcut: Shortcut): string {
    return getShortcutAddress(shortcut, the("UserController"));
  }

  /** Restores shortcuts from a backup, which replace the user's shortcuts or are added to them. */
  async restoreShortcutsFromServerSave(backup: {
    overwriteShortcuts: boolean;
    shortcutMenu: string | null;
    shortcutTile: string | null;
    shortcuts: readonly string[];
  }) {
    const { overwriteShortcuts, shortcutMenu, shortcutTile, shortcuts } = backup;
    const readableShortcuts = await readEntriesSavingUnreadable(
      "shortcuts_backup_unreadable",
      shortcuts,
      parseStoredShortcutOrThrow,
    );
    if (readableShortcuts.length === 0 && shortcuts.length > 0) throw new Error("None of the shortcuts can be read");
    // Waits for a running load, which stores its list at the end and would overwrite the restored shortcuts.
    await this.#loadPromise;
    if (!overwriteShortcuts) {
      this.changeShortcutMenu(shortcutMenu ?? this.shortcutMenu);
      this.changeShortcutTile(shortcutTile ?? this.shortcutTile);
      readableShortcuts.forEach(this._addShortcutFromBackup);
      // Stores the values a second time, which lets the caller know whether that succeeds.
      await Promise.all([
        prefs.setShortcutMenu(this.shortcutMenu),
        prefs.setShortcutTile(this.shortcutTile),
        prefs.setActiveShortcutsList(this._activeShortcutsAsJson),
      ]);
      return;
    }
    if (shortcutTile !== null) await prefs.setShortcutTile(shortcutTile);
    if (shortcutMenu !== null) await prefs.setShortcutMenu(shortcutMenu);
    await prefs.setActiveShortcutsList(shortcuts);
    runInAction(() => {
      this._activeShortcuts = [];
      this._builtInShortcuts = [];
    });
    this.#loadPromise = this._initializeStockShortcuts();
    unawaited(this.#loadPromise, "shortcuts");
  }

  private get _activeShortcutsAsJson(): string[] {
    return this._activeShortcuts.map((shortcut) => writeJson(Shortcut.toJson(shortcut)));
  }

  private _addShortcutFromBackup(backedUpShortcut: Shortcut) {
    if (!backedUpShortcut.isCustom) {
      this._builtInShortcuts
        .filter((one) => one.originalName === backedUpShortcut.originalName)
        .forEach(this.activateShortcut);
    } else if (
      !this._activeShortcuts.some(({ name, url }) => name === backedUpShortcut.name && url === backedUpShortcut.url)
    ) {
      this.activateShortcut(backedUpShortcut);
    }
  }

  /** Creates the built-in shortcuts, and loads the user's active shortcuts and how the dashboard shows them. */
  private async _initializeStockShortcuts() {
    this.#isLoaded = false;
    const tile = await prefs.getShortcutTile();
    const menu = await prefs.getShortcutMenu();
    const texts = await prefs.getActiveShortcutsList();
    this.#lastStoredShortcuts = texts.join("\n");
    const builtInShortcuts = configureStockShortcuts();
    const activeShortcuts = new Set(
      (
        await readEntriesSavingUnreadable("shortcuts_unreadable", texts, (text) =>
          restoreActiveShortcutOrThrow(text, builtInShortcuts),
        )
      ).flat(),
    );
    runInAction(() => {
      this.shortcutTile = tile;
      this.shortcutMenu = menu;
      this._builtInShortcuts = builtInShortcuts;
      // Puts shortcuts that were added during the load at the end.
      this._activeShortcuts = [...activeShortcuts, ...this._activeShortcuts];
      this.#isLoaded = true;
      this._saveChangedShortcuts();
    });
  }

  private _saveChangedShortcuts() {
    // Doesn't save during a load, which would delete stored shortcuts that haven't been read yet. The load itself saves
    // at its end.
    if (!this.#isLoaded) return;
    const texts = this._activeShortcutsAsJson;
    if (texts.join("\n") === this.#lastStoredShortcuts) return;
    this.#lastStoredShortcuts = texts.join("\n");
    unawaited(prefs.setActiveShortcutsList(texts), "shortcuts");
  }
}

/** Makes a shortcut observable, so that views follow its changes. Returns the same object. */
const makeShortcutObservable = (shortcut: Shortcut): Shortcut =>
  isObservable(shortcut) ? shortcut : makeAutoObservable(shortcut);

/** Restores the original name, address and look of a shortcut, and marks it as inactive. */
const resetAndMarkInactive = action((shortcut: Shortcut) => {
  shortcut.active = false;
  shortcut.name = shortcut.originalName;
  shortcut.nickname = shortcut.originalNickname;
  shortcut.url = shortcut.originalUrl;
  shortcut.iconUrl = shortcut.originalIconUrl;
  shortcut.color = shortcut.originalColor;
  shortcut.iconColor = null;
});

/** Creates the built-in shortcuts with their original values. */
function configureStockShortcuts(): Shortcut[] {
  const { support_thread: supportThreadUrl } = platform().config.serviceUrls;
  return predefinedShortcutsByColor.flatMap(([color, rows]) =>
    rows.map(([name, nickname, path, icon]) => {
      const url = (name === appForumShortcutName && supportThreadUrl) || getGameUrl(path);
      const builtInValues = { name, nickname: nickname || name, url, iconUrl: `images/icons/${icon}.png`, color };
      return makeShortcutObservable({
        ...Shortcut.createEmptyRecord(),
        ...builtInValues,
        originalName: builtInValues.name,
        originalNickname: builtInValues.nickname,
        originalUrl: builtInValues.url,
        originalIconUrl: builtInValues.iconUrl,
        originalColor: color,
        isCustom: false,
        addPlayerId: path.includes("##P##"),
        addFactionId: path.includes("##F##"),
        addCompanyId: path.includes("##C##"),
      });
    }),
  );
}

function parseStoredShortcutOrThrow(text: string): Shortcut {
  const stored = Shortcut.fromJson(readJsonObject(text));
  if (stored.isCustom === null) throw new Error("A stored shortcut doesn't say whether the player made it");
  // Completes both addresses, as older versions stored them as they were typed. A difference between the two counts as
  // a change by the user.
  const [url, originalUrl] = [stored.url, stored.originalUrl].map((address) => completeTypedAddress(address) ?? "");
  return { ...stored, url: url!, originalUrl: originalUrl! };
}

/**
 * Converts the stored text of an active shortcut. Returns a shortcut that the user created, or the app's built-in one
 * after applying the user's changes to it. Empty if the app no longer has that shortcut.
 */
function restoreActiveShortcutOrThrow(text: string, builtInShortcuts: readonly Shortcut[]): Shortcut[] {
  const stored = parseStoredShortcutOrThrow(text);
  if (stored.iconColor === legacyNoColorCode) stored.iconColor = null;
  if (stored.isCustom) return [makeShortcutObservable({ ...stored, active: true })];
  const matchingShortcuts = builtInShortcuts.filter(({ originalName }) => originalName === stored.originalName);
  for (const shortcut of matchingShortcuts) {
    shortcut.active = true;
    shortcut.name = stored.name || shortcut.name;
    shortcut.nickname = stored.nickname || shortcut.nickname;
    // Keeps only an address that the user changed. Otherwise the built-in address is used, which may have moved to
    // another website.
    if (stored.url && stored.url !== stored.originalUrl) shortcut.url = stored.url;
    shortcut.iconUrl = stored.iconUrl || shortcut.iconUrl;
    shortcut.color = stored.color;
    shortcut.iconColor = stored.iconColor;
  }
  return matchingShortcuts;
}
