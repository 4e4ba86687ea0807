import { action, isObservable, makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../config/registry.ts";
import { Shortcut, type ShortcutLook } from "../models/shortcuts/shortcut.ts";
import { ownThread, stockShortcuts } from "../models/shortcuts/stock_shortcuts.ts";
import { platform } from "../platform/platform.ts";
import { gameUrl } from "../services/open_link.ts";
import { prefs } from "../services/prefs.ts";
import { typedAddress } from "../services/secure_address.ts";
import { shortcutAddress } from "../services/shortcut_address.ts";
import { readableOf } from "../services/stored_list.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { unawaited } from "../utils/unawaited.ts";

const black = 0xff000000;

/** The app's shortcuts, and those that the player chose, in their order. */
export class ShortcutsProvider {
  /** "both", "icon" or "text": what stands on a tile. */
  shortcutTile = "both";
  /** "carousel", "grid" or "gridcarousel": how the dashboard lays the tiles out. */
  shortcutMenu = "carousel";
  private _all: readonly Shortcut[] = [];
  private _active: readonly Shortcut[] = [];
  private _loading: Promise<void>;
  private _loaded = false;
  /** The stored list: a start that changes nothing writes nothing. */
  private _stored = "";

  constructor() {
    makeAutoObservable<this, "_all" | "_active" | "_loading" | "_loaded" | "_stored">(
      this,
      { _all: observableRef, _active: observableRef, _loading: false, _loaded: false, _stored: false },
      { autoBind: true },
    );
    this._loading = this._initializeStockShortcuts();
    unawaited(this._loading, "shortcuts");
  }

  /** What the app ships. Empty until the first load is over. */
  get allShortcuts(): readonly Shortcut[] {
    return this._all;
  }
  get activeShortcuts(): readonly Shortcut[] {
    return this._active;
  }

  activateShortcut(shortcut: Shortcut) {
    if (this._active.includes(shortcut)) return;
    const entry = watched(shortcut);
    entry.active = true;
    this._active = [...this._active, entry];
    this._saveListAfterChanges();
  }

  /** Returns it to what the app ships. One that the player made is gone. */
  deactivateShortcut(shortcut: Shortcut) {
    reset(shortcut);
    this._active = this._active.filter((one) => one !== shortcut);
    this._saveListAfterChanges();
  }

  /** `newIndex` counts in the list without it. */
  reorderShortcut(shortcut: Shortcut, oldIndex: number, newIndex: number) {
    this._active = this._active.toSpliced(oldIndex, 1).toSpliced(newIndex, 0, shortcut);
    this._saveListAfterChanges();
  }

  editShortcut(shortcut: Shortcut, look: ShortcutLook) {
    if (!this._active.includes(shortcut)) throw new Error(`The shortcut ${shortcut.name} is not active`);
    Object.assign(shortcut, look, { nickname: look.name });
    this._saveListAfterChanges();
  }

  wipeAllShortcuts() {
    this._active.forEach(reset);
    this._active = [];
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

  addressOf(shortcut: Shortcut): string {
    return shortcutAddress(shortcut, the("UserController"));
  }

  /** From a backup: in place of the player's shortcuts, or besides them. */
  async restoreShortcutsFromServerSave(backup: {
    overwriteShortcuts: boolean;
    shortcutMenu: string | null;
    shortcutTile: string | null;
    shortcuts: readonly string[];
  }) {
    const { overwriteShortcuts, shortcutMenu, shortcutTile, shortcuts } = backup;
    const readable = await readableOf("shortcuts_backup_unreadable", shortcuts, readShortcut);
    if (readable.length === 0 && shortcuts.length > 0) throw new Error("None of the shortcuts can be read");
    // Its end saves what it read.
    await this._loading;
    if (!overwriteShortcuts) {
      this.changeShortcutMenu(shortcutMenu ?? this.shortcutMenu);
      this.changeShortcutTile(shortcutTile ?? this.shortcutTile);
      readable.forEach(this._merge);
      // Each of these is on its way already. Once more, to hear that it is stored.
      await Promise.all([
        prefs.setShortcutMenu(this.shortcutMenu),
        prefs.setShortcutTile(this.shortcutTile),
        prefs.setActiveShortcutsList(this._texts),
      ]);
      return;
    }
    if (shortcutTile !== null) await prefs.setShortcutTile(shortcutTile);
    if (shortcutMenu !== null) await prefs.setShortcutMenu(shortcutMenu);
    await prefs.setActiveShortcutsList(shortcuts);
    runInAction(() => {
      this._active = [];
      this._all = [];
    });
    this._loading = this._initializeStockShortcuts();
    unawaited(this._loading, "shortcuts");
  }

  private get _texts(): string[] {
    return this._active.map((shortcut) => writeJson(Shortcut.toJson(shortcut)));
  }

  private _merge(stored: Shortcut) {
    if (!stored.isCustom) {
      this._all.filter((one) => one.originalName === stored.originalName).forEach(this.activateShortcut);
    } else if (!this._active.some(({ name, url }) => name === stored.name && url === stored.url)) {
      this.activateShortcut(stored);
    }
  }

  private async _initializeStockShortcuts() {
    this._loaded = false;
    const tile = await prefs.getShortcutTile();
    const menu = await prefs.getShortcutMenu();
    const texts = await prefs.getActiveShortcutsList();
    this._stored = texts.join("\n");
    const all = configureStockShortcuts();
    const active = new Set((await readableOf("shortcuts_unreadable", texts, (text) => restored(text, all))).flat());
    runInAction(() => {
      this.shortcutTile = tile;
      this.shortcutMenu = menu;
      this._all = all;
      // Those that were added while it loaded come last.
      this._active = [...active, ...this._active];
      this._loaded = true;
      this._saveListAfterChanges();
    });
  }

  private _saveListAfterChanges() {
    // The end of the load saves; before it, the stored list would lose what is not read yet.
    if (!this._loaded) return;
    const texts = this._texts;
    if (texts.join("\n") === this._stored) return;
    this._stored = texts.join("\n");
    unawaited(prefs.setActiveShortcutsList(texts), "shortcuts");
  }
}

/** The same object, whose changes redraw what shows it. */
const watched = (shortcut: Shortcut): Shortcut => (isObservable(shortcut) ? shortcut : makeAutoObservable(shortcut));

const reset = action((shortcut: Shortcut) => {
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
      const url = (name === ownThread && thread) || gameUrl(path);
      const look = { name, nickname: nickname || name, url, iconUrl: `images/icons/${icon}.png`, color };
      return watched({
        ...Shortcut.empty(),
        ...look,
        originalName: look.name,
        originalNickname: look.nickname,
        originalUrl: look.url,
        originalIconUrl: look.iconUrl,
        originalColor: color,
        isCustom: false,
        addPlayerId: path.includes("##P##"),
        addFactionId: path.includes("##F##"),
        addCompanyId: path.includes("##C##"),
      });
    }),
  );
}

function readShortcut(text: string): Shortcut {
  const stored = Shortcut.fromJson(readJsonObject(text));
  if (stored.isCustom === null) throw new Error("A stored shortcut doesn't say whether the player made it");
  // Older versions stored addresses as they were typed. Both become whole, or one would pass for changed.
  const [url, originalUrl] = [stored.url, stored.originalUrl].map((address) => typedAddress(address) ?? "");
  return { ...stored, url: url!, originalUrl: originalUrl! };
}

/** The stored shortcut, or the app's own with what the player changed of it. */
function restored(text: string, all: readonly Shortcut[]): Shortcut[] {
  const stored = readShortcut(text);
  // Older versions stored "no colour" as black.
  if (stored.iconColor === black) stored.iconColor = null;
  if (stored.isCustom) return [watched({ ...stored, active: true })];
  const own = all.filter(({ originalName }) => originalName === stored.originalName);
  for (const shortcut of own) {
    shortcut.active = true;
    shortcut.name = stored.name || shortcut.name;
    shortcut.nickname = stored.nickname || shortcut.nickname;
    // What the player didn't change follows the app, also to another game's site.
    if (stored.url && stored.url !== stored.originalUrl) shortcut.url = stored.url;
    shortcut.iconUrl = stored.iconUrl || shortcut.iconUrl;
    shortcut.color = stored.color;
    shortcut.iconColor = stored.iconColor;
  }
  return own;
}
