import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import { createCustomShortcut, type EditableShortcutFields, type Shortcut } from "../../models/shortcuts/shortcut.ts";
import { kuvoIconPath, shortcutIconOptions } from "../../models/shortcuts/shortcut_icon_option.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import type { UncoveredCardSide } from "../../widgets/common/use_card_swipe.ts";

const defaultShortcutColor = 0xffff9800;

const newShortcutDefaults: EditableShortcutFields = {
  name: "",
  url: "",
  iconUrl: kuvoIconPath,
  color: defaultShortcutColor,
  iconColor: null,
};

type OpenedShortcutsDialog = { is: "custom" } | { is: "edit"; shortcut: Shortcut } | { is: "removeAll" };

export class ShortcutsPageState {
  openedDialog: OpenedShortcutsDialog | null = null;
  /** The shortcut whose row is swiped aside, and the side on which its button is visible. */
  swipedShortcutAndSide: { shortcut: Shortcut; side: UncoveredCardSide } | null = null;
  /**
   * Activated since the page was opened. They stay in `inactiveOrNewlyAddedShortcuts`, so that no row moves under the
   * finger.
   */
  private _shortcutsAddedSinceOpening: readonly Shortcut[] = [];

  constructor() {
    makeAutoObservable<this, "_shortcutsAddedSinceOpening">(
      this,
      { openedDialog: observableRef, swipedShortcutAndSide: observableRef, _shortcutsAddedSinceOpening: observableRef },
      { autoBind: true },
    );
  }

  setSwipedShortcut(shortcut: Shortcut, side: UncoveredCardSide | null) {
    this.swipedShortcutAndSide = side && { shortcut, side };
  }

  /** Built-in shortcuts in the page's second list: all that aren't active, and those activated since it was opened. */
  get inactiveOrNewlyAddedShortcuts(): readonly Shortcut[] {
    return the("ShortcutsProvider").allShortcuts.filter(
      (shortcut) => !shortcut.active || this._shortcutsAddedSinceOpening.includes(shortcut),
    );
  }
  addShortcut(shortcut: Shortcut) {
    this._shortcutsAddedSinceOpening = [...this._shortcutsAddedSinceOpening, shortcut];
    the("ShortcutsProvider").activateShortcut(shortcut);
  }

  removeShortcut(shortcut: Shortcut) {
    this.swipedShortcutAndSide = null;
    the("ShortcutsProvider").deactivateShortcut(shortcut);
  }

  openCustomDialog() {
    this.openedDialog = { is: "custom" };
  }
  openEditDialog(shortcut: Shortcut) {
    this.swipedShortcutAndSide = null;
    this.openedDialog = { is: "edit", shortcut };
  }
  /** Asks whether to remove all active shortcuts. Only shows a message if there are none. */
  openWipeDialog() {
    if (the("ShortcutsProvider").activeShortcuts.length > 0) {
      this.openedDialog = { is: "removeAll" };
      return;
    }
    showToast({ text: "You have no active shortcuts, activate some!", color: toastPalette.orange });
  }
  closeDialog() {
    this.openedDialog = null;
  }

  /** Initial values of the fields in the open dialog. */
  get initialDialogValues(): EditableShortcutFields {
    if (this.openedDialog?.is !== "edit") return newShortcutDefaults;
    const { nickname, url, iconUrl, color, iconColor } = this.openedDialog.shortcut;
    const isKnownIcon = shortcutIconOptions.some(({ path }) => path === iconUrl);
    return { name: nickname, url, iconUrl: isKnownIcon ? iconUrl : kuvoIconPath, color, iconColor };
  }

  saveShortcut(shortcutFields: EditableShortcutFields) {
    const shortcutsProvider = the("ShortcutsProvider");
    if (this.openedDialog?.is === "edit") shortcutsProvider.editShortcut(this.openedDialog.shortcut, shortcutFields);
    else shortcutsProvider.activateShortcut(createCustomShortcut(shortcutFields));
  }

  removeAllShortcuts() {
    the("ShortcutsProvider").wipeAllShortcuts();
    this.openedDialog = null;
  }
}
