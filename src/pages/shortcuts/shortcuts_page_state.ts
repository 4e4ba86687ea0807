import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import { createCustomShortcut, type Shortcut, type ShortcutLook } from "../../models/shortcuts/shortcut.ts";
import { kuvoIcon, shortcutIconOptions } from "../../models/shortcuts/shortcut_icon_option.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import type { SwipeSide } from "../../widgets/common/use_card_swipe.ts";

const orange = 0xffff9800;

const freshLook: ShortcutLook = { name: "", url: "", iconUrl: kuvoIcon, color: orange, iconColor: null };

type ShortcutsDialog = { is: "custom" } | { is: "edit"; shortcut: Shortcut } | { is: "wipe" };

export class ShortcutsPageState {
  dialog: ShortcutsDialog | null = null;
  /** The card that is pushed aside, and what it uncovers. */
  uncovered: { shortcut: Shortcut; side: SwipeSide } | null = null;
  /** Since the page was opened: they keep their place until it is left. */
  private _added: readonly Shortcut[] = [];

  constructor() {
    makeAutoObservable<this, "_added">(
      this,
      { dialog: observableRef, uncovered: observableRef, _added: observableRef },
      { autoBind: true },
    );
  }

  uncover(shortcut: Shortcut, side: SwipeSide | null) {
    this.uncovered = side && { shortcut, side };
  }

  /** What the app ships and the player hasn't, or had not when the page was opened. */
  get offered(): readonly Shortcut[] {
    return the("ShortcutsProvider").allShortcuts.filter((one) => !one.active || this._added.includes(one));
  }
  add(shortcut: Shortcut) {
    this._added = [...this._added, shortcut];
    the("ShortcutsProvider").activateShortcut(shortcut);
  }

  remove(shortcut: Shortcut) {
    this.uncovered = null;
    the("ShortcutsProvider").deactivateShortcut(shortcut);
  }

  openCustomDialog() {
    this.dialog = { is: "custom" };
  }
  openEditDialog(shortcut: Shortcut) {
    this.uncovered = null;
    this.dialog = { is: "edit", shortcut };
  }
  openWipeDialog() {
    if (the("ShortcutsProvider").activeShortcuts.length > 0) {
      this.dialog = { is: "wipe" };
      return;
    }
    showToast({ text: "You have no active shortcuts, activate some!", color: toastColors.orange });
  }
  closeDialog() {
    this.dialog = null;
  }

  /** What the open dialog's fields begin with. */
  get startLook(): ShortcutLook {
    if (this.dialog?.is !== "edit") return freshLook;
    const { nickname, url, iconUrl, color, iconColor } = this.dialog.shortcut;
    const isKnown = shortcutIconOptions.some(({ path }) => path === iconUrl);
    return { name: nickname, url, iconUrl: isKnown ? iconUrl : kuvoIcon, color, iconColor };
  }

  save(look: ShortcutLook) {
    const provider = the("ShortcutsProvider");
    if (this.dialog?.is === "edit") provider.editShortcut(this.dialog.shortcut, look);
    else provider.activateShortcut(createCustomShortcut(look));
  }

  wipe() {
    the("ShortcutsProvider").wipeAllShortcuts();
    this.dialog = null;
  }
}
