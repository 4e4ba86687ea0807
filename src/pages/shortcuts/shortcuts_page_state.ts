import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import { createCustomShortcut, type Shortcut, type ShortcutLook } from "../../models/shortcuts/shortcut.ts";
import { kuvoIconPath, shortcutIconOptions } from "../../models/shortcuts/shortcut_icon_option.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import type { SwipeSide } from "../../widgets/common/use_card_swipe.ts";

const defaultColor = 0xffff9800;

const defaultLook: ShortcutLook = { name: "", url: "", iconUrl: kuvoIconPath, color: defaultColor, iconColor: null };

type ShortcutsDialog = { is: "custom" } | { is: "edit"; shortcut: Shortcut } | { is: "wipe" };

export class ShortcutsPageState {
  dialog: ShortcutsDialog | null = null;
  /** The shortcut whose row is swiped aside, and the side on which its button is visible. */
  swipedShortcut: { shortcut: Shortcut; side: SwipeSide } | null = null;
  /** Shortcuts added since the page was opened. They stay in the list, so that rows don't move under the finger. */
  private _addedShortcuts: readonly Shortcut[] = [];

  constructor() {
    makeAutoObservable<this, "_addedShortcuts">(
      this,
      { dialog: observableRef, swipedShortcut: observableRef, _addedShortcuts: observableRef },
      { autoBind: true },
    );
  }

  setSwipedShortcut(shortcut: Shortcut, side: SwipeSide | null) {
    this.swipedShortcut = side && { shortcut, side };
  }

  /** Built-in shortcuts that aren't active, and those added since the page was opened. */
  get availableShortcuts(): readonly Shortcut[] {
    return the("ShortcutsProvider").allShortcuts.filter((one) => !one.active || this._addedShortcuts.includes(one));
  }
  add(shortcut: Shortcut) {
    this._addedShortcuts = [...this._addedShortcuts, shortcut];
    the("ShortcutsProvider").activateShortcut(shortcut);
  }

  remove(shortcut: Shortcut) {
    this.swipedShortcut = null;
    the("ShortcutsProvider").deactivateShortcut(shortcut);
  }

  openCustomDialog() {
    this.dialog = { is: "custom" };
  }
  openEditDialog(shortcut: Shortcut) {
    this.swipedShortcut = null;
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

  /** Initial values of the fields in the open dialog. */
  get initialLook(): ShortcutLook {
    if (this.dialog?.is !== "edit") return defaultLook;
    const { nickname, url, iconUrl, color, iconColor } = this.dialog.shortcut;
    const isKnownIcon = shortcutIconOptions.some(({ path }) => path === iconUrl);
    return { name: nickname, url, iconUrl: isKnownIcon ? iconUrl : kuvoIconPath, color, iconColor };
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
