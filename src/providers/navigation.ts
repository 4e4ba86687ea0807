import { compareShallow, makeAutoObservable, observableRef } from "mobx";
import type { DialogResult, Pages } from "../config/pages.ts";
import { the } from "../config/registry.ts";
import { Broadcast } from "../utils/broadcast.ts";
import { unawaited } from "../utils/unawaited.ts";

/** An open page or dialog. */
export interface OpenedPageOrDialog {
  id: number;
  name: string;
  props: object;
  /** Whether the page covers dialogs, too. Pages opened from such a page cover them as well. */
  coversDialogs: boolean;
  /** Passes the page's result to the code that opened the page. */
  onClosed(result: unknown): void;
}

/** Dialogs with news that can't wait. They stay open until the user closes them. */
const lastingDialogNames: readonly string[] = ["RingingDialog", "MissedStockAlertsDialog"];

/** Asks the dialogs and sheets of pages and drawer sections to close. `Navigation` only knows those it has opened. */
export const dialogCloseRequests = new Broadcast<true>();

/**
 * Holds the open pages above the drawer section, and the dialogs above all pages.
 * `the("Navigation").openPage("AlternativeKeysPage", {})` opens a page and resolves with its result.
 */
export class Navigation {
  pages: OpenedPageOrDialog[] = [];
  dialogs: OpenedPageOrDialog[] = [];
  private _lastId = 0;

  constructor() {
    makeAutoObservable(this, { pages: observableRef, dialogs: observableRef }, { autoBind: true });
  }

  /** True while a drawer section is on screen, false while a page covers it. */
  get currentRouteHasDrawer() {
    return this.pages.length === 0;
  }
  get currentRouteName() {
    return this.pages.at(-1)?.name ?? "";
  }

  openPage<N extends keyof Pages>(name: N, props: Pages[N], coversDialogs = this.pages.at(-1)?.coversDialogs ?? false) {
    return new Promise<DialogResult<N> | undefined>((resolve) => {
      const onClosed = resolve as OpenedPageOrDialog["onClosed"];
      this.pages = [...this.pages, { id: ++this._lastId, name: name as string, props, coversDialogs, onClosed }];
    });
  }

  /** Closes the page with this id (by default the topmost) and passes `result` to the code that opened it. */
  closePage(id = this.pages.at(-1)?.id, result?: unknown) {
    const page = this.pages.find((one) => one.id === id);
    if (!page) return;
    this.pages = this.pages.filter((one) => one !== page);
    page.onClosed(result);
  }

  /** Closes all pages, which shows the drawer section again. */
  closeAllPages() {
    while (this.pages.length > 0) this.closePage();
  }

  /** Opens a registered dialog above everything and resolves with its result. */
  openDialog<N extends keyof Pages>(name: N, props: Pages[N]): Promise<DialogResult<N> | undefined> {
    // Ignores a double tap: the second tap may arrive before the first tap's dialog covers the button.
    const isSameDialog = (one: OpenedPageOrDialog) => one.name === name && compareShallow(one.props, props);
    if (this.dialogs.some(isSameDialog)) return Promise.resolve(undefined);
    const id = ++this._lastId;
    return new Promise((resolve) => {
      const onClosed = resolve as OpenedPageOrDialog["onClosed"];
      this.dialogs = [...this.dialogs, { id, name: name as string, props, coversDialogs: false, onClosed }];
    });
  }

  closeDialogById(id: number, result?: unknown) {
    const dialog = this.dialogs.find((one) => one.id === id);
    if (!dialog) return;
    this.dialogs = this.dialogs.filter((one) => one !== dialog);
    dialog.onClosed(result);
  }

  /** Closes all dialogs and sheets, except alarms and missed alerts. */
  closeDialogs() {
    for (const { id, name } of this.dialogs) if (!lastingDialogNames.includes(name)) this.closeDialogById(id);
    dialogCloseRequests.emitInMicrotask(true);
  }
}

/** Opens a dialog whose result isn't needed. */
export const showDialog = <N extends keyof Pages>(name: N, props: Pages[N]) =>
  unawaited(the("Navigation").openDialog(name, props), name as string);
