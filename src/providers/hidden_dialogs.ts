import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import type { OpenedPageOrDialog } from "./navigation.ts";

/** A dialog or sheet on the screen, or an opened page. */
export interface OpenDialog {
  /** Id of the page or dialog in `Navigation` that contains it. Undefined in a drawer section. */
  pageOrDialogId: number | undefined;
  close(): void;
  /** Whether this is a sheet that closes, as menus do, in place of hiding. */
  closesForAlerts?: boolean;
  /** Only for pages, which count as dialogs while this returns true. */
  hasUnsubmittedText?(): boolean;
}

/** What the user saw behind the dialogs when these were hidden. */
interface PlaceBehindDialogs {
  section: DrawerSection;
  topPage: OpenedPageOrDialog | undefined;
  isBrowserCoveringApp: boolean;
  isTrayOpen: boolean;
}

/** Whether the browser is in front of the app, not beside it. */
function isBrowserCoveringApp(): boolean {
  const browser = find("WebViewProvider");
  return browser?.browserShowInForeground === true && !browser.webViewSplitActive;
}

const isPageOfAny =
  (dialogs: readonly OpenDialog[]) =>
  ({ id }: OpenedPageOrDialog) =>
    dialogs.some(({ pageOrDialogId }) => pageOrDialogId === id);

/**
 * Hides open dialogs, and pages with unsubmitted text, while the user looks at what an alert or link has opened. They
 * keep what was typed, and appear again when the user returns to where they were.
 */
export class HiddenDialogs {
  /** Includes all opened pages, with or without text. */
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
  /** Whether only pages are hidden, no dialogs. */
  get hasOnlyHiddenPages(): boolean {
    return this._hiddenDialogs.every(({ hasUnsubmittedText }) => hasUnsubmittedText);
  }
  isHidden(dialog: OpenDialog): boolean {
    return this._hiddenDialogs.includes(dialog);
  }

  /** Registers a dialog or page that has opened. Returns a function to call when it closes. */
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
    const dialogsAndSheets = this._openDialogs.filter(({ hasUnsubmittedText }) => !hasUnsubmittedText);
    for (const { closesForAlerts, close } of dialogsAndSheets) if (closesForAlerts) close();
    const newDialogs = dialogsAndSheets.filter((dialog) => !dialog.closesForAlerts && !this.isHidden(dialog));
    if (newDialogs.length === 0) return;
    this._hiddenDialogs = [...this._hiddenDialogs, ...newDialogs];
    this._placeBehindDialogs = {
      section: the("DrawerPageState").currentSection,
      topPage: the("Navigation").pages.at(-1),
      isBrowserCoveringApp: isBrowserCoveringApp(),
      isTrayOpen: find("NotificationTray")?.isTrayOpen ?? false,
    };
  }

  private _findShownPagesWithText() {
    return this._openDialogs.filter((page) => !this.isHidden(page) && page.hasUnsubmittedText?.());
  }

  /** Hides pages with unsubmitted text, which a section that opens next would otherwise close. */
  hidePagesWithText() {
    const pagesWithText = this._findShownPagesWithText();
    const topPage = the("Navigation").pages.findLast(isPageOfAny(pagesWithText));
    if (!topPage) return;
    this._hiddenDialogs = [...this._hiddenDialogs, ...pagesWithText];
    if (!this.isPageBehindDialogs(topPage)) {
      const section = the("DrawerPageState").currentSection;
      this._placeBehindDialogs = { section, topPage, isBrowserCoveringApp: false, isTrayOpen: false };
    }
    this.hidePagesBehindDialogs();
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
    const place = this._placeBehindDialogs;
    if ((find("NotificationTray")?.isTrayOpen ?? false) !== place.isTrayOpen) return false;
    if (isBrowserCoveringApp() !== place.isBrowserCoveringApp) return false;
    return (
      place.isBrowserCoveringApp ||
      (the("DrawerPageState").currentSection === place.section && the("Navigation").pages.at(-1) === place.topPage)
    );
  }

  /** Shows the hidden dialogs again if the dialog with this id in `Navigation` is among them. */
  showAgainIfHidden(dialogId: number) {
    if (this._hiddenDialogs.some(({ pageOrDialogId }) => pageOrDialogId === dialogId)) this.showAgain();
  }

  /** Shows the hidden dialogs again, with the pages or the browser that were behind them. */
  showAgain() {
    if (!this._placeBehindDialogs) return;
    const { section, topPage, isBrowserCoveringApp: mustBrowserCoverApp } = this._placeBehindDialogs;
    const navigation = the("Navigation");
    // Keeps pages in which the user has typed meanwhile. They go below the pages that appear again.
    const hasText = isPageOfAny(this._findShownPagesWithText());
    navigation.hidePages((page) => hasText(page) && !this.isPageBehindDialogs(page), "below other hidden pages");
    this._placeBehindDialogs = null;
    this._hiddenDialogs = [];
    const shell = the("DrawerPageState");
    if (shell.currentSection !== section) shell.openSection(section);
    navigation.closePagesAboveAndShowHidden(topPage);
    const browser = find("WebViewProvider");
    if (browser && isBrowserCoveringApp() !== mustBrowserCoverApp)
      browser.browserShowInForeground = mustBrowserCoverApp;
  }

  /** Closes the hidden dialogs and pages, because they belong to a player who has signed out. */
  closeHiddenDialogsAndPages() {
    const { dialogs, closeDialogById, closeHiddenPages } = the("Navigation");
    for (const { pageOrDialogId, close } of this._hiddenDialogs) {
      // Skips the question whether to discard changes, which some dialogs ask before they close themselves.
      if (dialogs.some(({ id }) => id === pageOrDialogId)) closeDialogById(pageOrDialogId!);
      else close();
    }
    closeHiddenPages();
  }
}
