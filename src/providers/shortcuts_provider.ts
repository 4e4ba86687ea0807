import { action, isObservable, makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../config/registry.ts";
import { Shortcut, type ShortcutLook } from "../models/shortcuts/shortcut.ts";
import { appThreadName, stockShortcuts } from "../models/shortcuts/stock_shortcuts.ts";
import { platform } from "../platform/platform.ts";
import { gameUrl } from "../services/open_link.ts";
import { prefs } from "../services/prefs.ts";
import { completeTypedAddress } from "../services/secure_address.ts";
import { getShortcutAddress } from "../services/shortcut_address.ts";
import { readEntries } from "../services/stored_list.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { unawaited } from "../utils/unawaited.ts";

const black = 0xff000000;

/** Holds the app's built-in shortcuts and the player's active shortcuts, the latter in the player's order. */
export class ShortcutsProvider {
  /** What a shortcut's tile shows: "both", "icon" or "text". */
  shortcutTile = "both";
  /** How the dashboard arranges the shortcut tiles: "carousel", "grid" or "gridcarousel". */
  shortcutMenu = "carousel";
  private _builtInShortcuts: readonly Shortcut[] = [];
  private _activeShortcuts: readonly Shortcut[] = [];
  private _loading: Promise<void>;
  private _isLoaded = false;
  /** The active shortcuts as they were last stored. Prevents writes that change nothing. */
  private _lastStoredList = "";

  constructor() {
    makeAutoObservable<this, "_builtInShortcuts" | "_activeShortcuts" | "_loading" | "_isLoaded" | "_lastStoredList">(
      this,
      {
        _builtInShortcuts: observableRef,
        _activeShortcuts: observableRef,
        _loading: false,
        _isLoaded: false,
        _lastStoredList: false,
      },
      { autoBind: true },
    );
    this._loading = this._initializeStockShortcuts();
    unawaited(this._loading, "shortcuts");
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
    const entry = makeShortcutObservable(shortcut);
    entry.active = true;
    this._activeShortcuts = [...this._activeShortcuts, entry];
    this._saveListAfterChanges();
  }

  /**
   * Removes a shortcut from the active ones and undoes the player's changes to it. A shortcut that the player created
   * is deleted.
   */
  deactivateShortcut(shortcut: Shortcut) {
    resetShortcut(shortcut);
    this._activeShortcuts = this._activeShortcuts.filter((one) => one !== shortcut);
    this._saveListAfterChanges();
  }

  /** Moves an active shortcut. `newIndex` is its position in the list without the shortcut itself. */
  reorderShortcut(shortcut: Shortcut, oldIndex: number, newIndex: number) {
    this._activeShortcuts = this._activeShortcuts.toSpliced(oldIndex, 1).toSpliced(newIndex, 0, shortcut);
    this._saveListAfterChanges();
  }

  editShortcut(shortcut: Shortcut, look: ShortcutLook) {
    if (!this._activeShortcuts.includes(shortcut)) throw new Error(`The shortcut ${shortcut.name} is not active`);
    Object.assign(shortcut, look, { nickname: look.name });
    this._saveListAfterChanges();
  }

  wipeAllShortcuts() {
    this._activeShortcuts.forEach(resetShortcut);
    this._activeShortcuts = [];
    this._saveListAfterChanges();
  }

  changeShortcutTile(style: string) {
    this.shortcutTile = style;
    unawaited(prefs.setShortcutTile(style), "shortcut tile");
  }

  changeShortcutMenu(style: string) {
    this.shortcutMenu = style;
    unawaited(prefs.setShortcutMenu(style), "shortcut menu");
  }

  getAddress(shortcut: Shortcut): string {
    return getShortcutAddress(shortcut, the("UserController"));
  }

  /** Restores shortcuts from a backup, which replace the player's shortcuts or are added to them. */
  async restoreShortcutsFromServerSave(backup: {
    overwriteShortcuts: boolean;
    shortcutMenu: string | null;
    shortcutTile: string | null;
    shortcuts: readonly string[];
  }) {
    const { overwriteShortcuts, shortcutMenu, shortcutTile, shortcuts } = backup;
    const readable = await readEntries("shortcuts_backup_unreadable", shortcuts, parseStoredShortcut);
    if (readable.length === 0 && shortcuts.length > 0) throw new Error("None of the shortcuts can be read");
    // A running load stores its list at the end, which would overwrite the restored shortcuts.
    await this._loading;
    if (!overwriteShortcuts) {
      this.changeShortcutMenu(shortcutMenu ?? this.shortcutMenu);
      this.changeShortcutTile(shortcutTile ?? this.shortcutTile);
      readable.forEach(this._addFromBackup);
      // These values are already being stored. Storing them again lets the caller know whether that succeeds.
      await Promise.all([
        prefs.setShortcutMenu(this.shortcutMenu),
        prefs.setShortcutTile(this.shortcutTile),
        prefs.setActiveShortcutsList(this._shortcutsAsJson),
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
    this._loading = this._initializeStockShortcuts();
    unawaited(this._loading, "shortcuts");
  }

  private get _shortcutsAsJson(): string[] {
    return this._activeShortcuts.map((shortcut) => writeJson(Shortcut.toJson(shortcut)));
  }

  private _addFromBackup(stored: Shortcut) {
    if (!stored.isCustom) {
      this._builtInShortcuts.filter((one) => one.originalName === stored.originalName).forEach(this.activateShortcut);
    } else if (!this._activeShortcuts.some(({ name, url }) => name === stored.name && url === stored.url)) {
      this.activateShortcut(stored);
    }
  }

  private async _initializeStockShortcuts() {
    this._isLoaded = false;
    const tile = await prefs.getShortcutTile();
    const menu = await prefs.getShortcutMenu();
    const texts = await prefs.getActiveShortcutsList();
    this._lastStoredList = texts.join("\n");
    const all = configureStockShortcuts();
    const active = new Set(
      (await readEntries("shortcuts_unreadable", texts, (text) => restoreShortcut(text, all))).flat(),
    );
    runInAction(() => {
      this.shortcutTile = tile;
      this.shortcutMenu = menu;
      this._builtInShortcuts = all;
      // Shortcuts that were added during the load come last.
      this._activeShortcuts = [...active, ...this._activeShortcuts];
      this._isLoaded = true;
      this._saveListAfterChanges();
    });
  }

  private _saveListAfterChanges() {
    // Saving during a load would delete stored shortcuts that haven't been read yet. The load itself saves at its end.
    if (!this._isLoaded) return;
    const texts = this._shortcutsAsJson;
    if (texts.join("\n") === this._lastStoredList) return;
    this._lastStoredList = texts.join("\n");
    unawaited(prefs.setActiveShortcutsList(texts), "shortcuts");
  }
}

/** Makes a shortcut observable, so that views follow its changes. Returns the same object. */
const makeShortcutObservable = (shortcut: Shortcut): Shortcut =>
  isObservable(shortcut) ? shortcut : makeAutoObservable(shortcut);

const resetShortcut = action((shortcut: Shortcut) => {
  shortcut.active = false;
  shortcut.name = shortcut.originalName;
  shortcut.nickname = shortcut.originalNickname;
  shortcut.url = shortcut.originalUrl;
  shortcut.iconUrl = shortcut.originalIconUrl;
  shortcut.color = shortcut.originalColor;
  shortcut.iconColor = null;
});

function configureStockShortcuts(): Shortcut[] {
  const { support_thread: thread } = platform().config.services;
  return stockShortcuts.flatMap(([color, rows]) =>
    rows.map(([name, nickname, path, icon]) => {
      const url = (name === appThreadName && thread) || gameUrl(path);
      const builtInValues = { name, nickname: nickname || name, url, iconUrl: `images/icons/${icon}.png`, color };
      return makeShortcutObservable({
        ...Shortcut.empty(),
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

function parseStoredShortcut(text: string): Shortcut {
  const stored = Shortcut.fromJson(readJsonObject(text));
  if (stored.isCustom === null) throw new Error("A stored shortcut doesn't say whether the player made it");
  // Older versions stored addresses as they were typed. Both addresses are completed, as a difference between them
  // counts as a change by the player.
  const [url, originalUrl] = [stored.url, stored.originalUrl].map((address) => completeTypedAddress(address) ?? "");
  return { ...stored, url: url!, originalUrl: originalUrl! };
}

/**
 * Returns the player's own shortcut, or the app's built-in one with the player's changes. Empty if the app no longer
 * has that shortcut.
 */
function restoreShortcut(text: string, all: readonly Shortcut[]): Shortcut[] {
  const stored = parseStoredShortcut(text);
  // Older versions stored "no colour" as black.
  if (stored.iconColor === black) stored.iconColor = null;
  if (stored.isCustom) return [makeShortcutObservable({ ...stored, active: true })];
  const builtInShortcuts = all.filter(({ originalName }) => originalName === stored.originalName);
  for (const shortcut of builtInShortcuts) {
    shortcut.active = true;
    shortcut.name = stored.name || shortcut.name;
    shortcut.nickname = stored.nickname || shortcut.nickname;
    // An address that the player didn't change follows the built-in one, which may have moved to another website.
    if (stored.url && stored.url !== stored.originalUrl) shortcut.url = stored.url;
    shortcut.iconUrl = stored.iconUrl || shortcut.iconUrl;
    shortcut.color = stored.color;
    shortcut.iconColor = stored.iconColor;
  }
  return builtInShortcuts;
}
