import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import type { OpenedPageOrDialog } from "./navigation.ts";

/** A dialog or sheet on the screen. */
export interface OpenDialog {
  /** Id of the page or dialog in `Navigation` that contains it. Undefined in a drawer section. */
  pageOrDialogId: number | undefined;
  /** For sheets that close, as menus do, in place of hiding. */
  closeInstead?(): void;
}

/** What the user saw behind the dialogs when these were hidden. */
interface PlaceBehindDialogs {
  section: DrawerSection;
  topPage: OpenedPageOrDialog | undefined;
  isBrowserInFront: boolean;
  isTrayOpen: boolean;
}

/**
 * Hides open dialogs while the user looks at what an alert or link has opened. The dialogs keep what was typed, and
 * appear again when the user returns to where they were.
 */
export class HiddenDialogs {
  private _openDialogs: readonly OpenDialog[] = [];
  private _hiddenDialogs: readonly OpenDialog[] = [];
  /** Null while no dialog is hidden. */
  private _placeBehindDialogs: PlaceBehindDialogs | null = null;

  constructor() {
    makeAutoObservable<this, "_openDialogs" | "_hiddenDialogs" | "_placeBehindDialogs">(
      this,
      { _openDialogs: observableRef, _hiddenDialogs: observableRef, _placeBehindDialogs: observableRef },
      { autoBind: true },
    );
    reaction(
      () => this._isUserAtPlaceBehindDialogs,
      (isThere, wasThere) => isThere && wasThere === false && this.showAgain(),
    );
  }

  get hasHiddenDialogs(): boolean {
    return this._hiddenDialogs.length > 0;
  }
  isHidden(dialog: OpenDialog): boolean {
    return this._hiddenDialogs.includes(dialog);
  }

  /** Registers a dialog that has opened. Returns a function to call when it closes. */
  addOpenDialog(dialog: OpenDialog): () => void {
    this._openDialogs = [...this._openDialogs, dialog];
    return () => this._removeClosedDialog(dialog);
  }
  private _removeClosedDialog(dialog: OpenDialog) {
    this._openDialogs = this._openDialogs.filter((one) => one !== dialog);
    if (!this.isHidden(dialog)) return;
    this._hiddenDialogs = this._hiddenDialogs.filter((one) => one !== dialog);
    if (this.hasHiddenDialogs) return;
    this._placeBehindDialogs = null;
    the("Navigation").closeHiddenPages();
  }

  /** Closes menus and hides all open dialogs, so that the user sees what opens next. */
  closeMenusAndHideDialogs() {
    the("DrawerPageState").closeMenus();
    for (const { closeInstead } of this._openDialogs) closeInstead?.();
    const dialogsToHide = this._openDialogs.filter(({ closeInstead }) => !closeInstead);
    if (dialogsToHide.every(this.isHidden)) return;
    this._hiddenDialogs = dialogsToHide;
    this._placeBehindDialogs = {
      section: the("DrawerPageState").currentSection,
      topPage: the("Navigation").pages.at(-1),
      isBrowserInFront: find("WebViewProvider")?.browserShowInForeground ?? false,
      isTrayOpen: find("NotificationTray")?.isTrayOpen ?? false,
    };
  }

  /** Hides the pages behind the dialogs. A new section would otherwise close them together with their dialogs. */
  hidePagesBehindDialogs() {
    if (!this._placeBehindDialogs?.topPage) return;
    the("Navigation").hidePages(this.isPageBehindDialogs);
    this._placeBehindDialogs = { ...this._placeBehindDialogs, topPage: undefined };
  }

  /** Whether a page was open when the dialogs were hidden. One of them may belong to it. */
  isPageBehindDialogs({ id }: OpenedPageOrDialog): boolean {
    const topPageId = this._placeBehindDialogs?.topPage?.id;
    return topPageId !== undefined && id <= topPageId;
  }

  /**
   * Whether the user sees what was behind the hidden dialogs, e.g. after closing the page that an alert opened. Null
   * while no dialog is hidden.
   */
  private get _isUserAtPlaceBehindDialogs(): boolean | null {
    if (!this._placeBehindDialogs) return null;
    const { section, topPage, isBrowserInFront, isTrayOpen } = this._placeBehindDialogs;
    if ((find("NotificationTray")?.isTrayOpen ?? false) !== isTrayOpen) return false;
    const browser = find("WebViewProvider");
    if ((browser?.browserShowInForeground ?? false) !== isBrowserInFront) return false;
    const isAppCovered = isBrowserInFront && !browser?.webViewSplitActive;
    return (
      isAppCovered || (the("DrawerPageState").currentSection === section && the("Navigation").pages.at(-1) === topPage)
    );
  }

  /** Shows the hidden dialogs again if the dialog with this id in `Navigation` is among them. */
  showAgainIfHidden(dialogId: number) {
    if (this._hiddenDialogs.some(({ pageOrDialogId }) => pageOrDialogId === dialogId)) this.showAgain();
  }

  /** Shows the hidden dialogs again, with the pages or the browser that were behind them. */
  showAgain() {
    if (!this._placeBehindDialogs) return;
    const { section, topPage, isBrowserInFront } = this._placeBehindDialogs;
    this._placeBehindDialogs = null;
    this._hiddenDialogs = [];
    const shell = the("DrawerPageState");
    if (shell.currentSection !== section) shell.openSection(section);
    the("Navigation").closePagesAboveAndShowHidden(topPage);
    const browser = find("WebViewProvider");
    if (browser && browser.browserShowInForeground !== isBrowserInFront)
      browser.browserShowInForeground = isBrowserInFront;
  }
}
