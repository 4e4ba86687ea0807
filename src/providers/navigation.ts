import { compareShallow, makeAutoObservable, observableRef } from "mobx";
import type { DialogResult, Pages } from "../config/pages.ts";
import { find, the } from "../config/registry.ts";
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

/**
 * Holds the open pages above the drawer section, and the dialogs above all pages.
 * `the("Navigation").openPage("AlternativeKeysPage", {})` opens a page and resolves with its result.
 */
export class Navigation {
  pages: OpenedPageOrDialog[] = [];
  dialogs: OpenedPageOrDialog[] = [];
  /**
   * Pages that wait behind what an alert has opened, because they have an open dialog or unsubmitted text. See
   * `HiddenDialogs`.
   */
  hiddenPages: OpenedPageOrDialog[] = [];
  private _lastId = 0;

  constructor() {
    makeAutoObservable(
      this,
      { pages: observableRef, dialogs: observableRef, hiddenPages: observableRef },
      { autoBind: true },
    );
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
    const page = [...this.hiddenPages, ...this.pages].find((one) => one.id === id);
    if (!page) return;
    this.pages = this.pages.filter((one) => one !== page);
    this.hiddenPages = this.hiddenPages.filter((one) => one !== page);
    page.onClosed(result);
  }

  /** Closes all pages, which shows the drawer section again. */
  closeAllPages() {
    while (this.pages.length > 0) this.closePage();
  }

  /** Hides pages without closing them. When the hidden pages are shown again, the last ones are on top. */
  hidePages(shouldHide: (page: OpenedPageOrDialog) => boolean, order?: "below other hidden pages") {
    const newlyHiddenPages = this.pages.filter(shouldHide);
    this.hiddenPages = order ? [...newlyHiddenPages, ...this.hiddenPages] : [...this.hiddenPages, ...newlyHiddenPages];
    this.pages = this.pages.filter((page) => !shouldHide(page));
  }
  /** Closes the pages above `topPage`, or all if it is undefined, and then shows the hidden pages again. */
  closePagesAboveAndShowHidden(topPage: OpenedPageOrDialog | undefined) {
    while (this.pages.length > 0 && this.pages.at(-1) !== topPage) this.closePage();
    this.pages = [...this.pages, ...this.hiddenPages];
    this.hiddenPages = [];
  }
  closeHiddenPages() {
    while (this.hiddenPages.length > 0) this.closePage(this.hiddenPages.at(-1)!.id);
  }

  /** Opens a registered dialog above everything and resolves with its result. `closeSignal` closes it without one. */
  openDialog<N extends keyof Pages>(
    name: N,
    props: Pages[N],
    closeSignal?: AbortSignal,
  ): Promise<DialogResult<N> | undefined> {
    // Ignores a double tap: the second tap may arrive before the first tap's dialog covers the button.
    const isSameDialog = (one: OpenedPageOrDialog) => one.name === name && compareShallow(one.props, props);
    const sameDialog = this.dialogs.find(isSameDialog);
    if (sameDialog) {
      find("HiddenDialogs")?.showAgainIfHidden(sameDialog.id);
      return Promise.resolve(undefined);
    }
    const id = ++this._lastId;
    closeSignal?.addEventListener("abort", () => this.closeDialogById(id));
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
}

/** Opens a dialog whose result isn't needed. */
export const showDialog = <N extends keyof Pages>(name: N, props: Pages[N]) =>
  unawaited(the("Navigation").openDialog(name, props), name as string);
