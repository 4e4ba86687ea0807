import { compareShallow, makeAutoObservable, observableRef } from "mobx";
import type { AnswerOf, Pages } from "../config/pages.ts";

export interface OpenPage {
  id: number;
  name: string;
  props: object;
  /** It lies over dialogs too, and so does whatever is opened from it. */
  isUrgent: boolean;
  /** Tells whoever opened it. */
  done(result: unknown): void;
}

/**
 * The pages that lie over the drawer's section, and the dialogs that lie over everything. Any class may open one:
 * `the("Navigation").open("AlternativeKeysPage", {})`, and may wait for its result.
 */
export class Navigation {
  pages: OpenPage[] = [];
  dialogs: OpenPage[] = [];
  private _count = 0;

  constructor() {
    makeAutoObservable(this, { pages: observableRef, dialogs: observableRef }, { autoBind: true });
  }

  /** True while a drawer section is on screen, false with a page over it. */
  get currentRouteHasDrawer() {
    return this.pages.length === 0;
  }
  get currentRouteName() {
    return this.pages.at(-1)?.name ?? "";
  }

  open<N extends keyof Pages>(name: N, props: Pages[N], isUrgent = this.pages.at(-1)?.isUrgent ?? false) {
    return new Promise<AnswerOf<N> | undefined>((done) => {
      const tell = done as OpenPage["done"];
      this.pages = [...this.pages, { id: ++this._count, name: name as string, props, isUrgent, done: tell }];
    });
  }

  /** Closes the page with this id, or the topmost. */
  close(id = this.pages.at(-1)?.id, result?: unknown) {
    const page = this.pages.find((one) => one.id === id);
    if (!page) return;
    this.pages = this.pages.filter((one) => one !== page);
    page.done(result);
  }

  /** Back to the drawer's section. */
  closeAll() {
    while (this.pages.length > 0) this.close();
  }

  /** Shows a registered dialog over everything; resolves with what it was closed with. */
  ask<N extends keyof Pages>(name: N, props: Pages[N]): Promise<AnswerOf<N> | undefined> {
    // A quick second tap comes before the first one's dialog covers what was tapped.
    const isSame = (one: OpenPage) => one.name === name && compareShallow(one.props, props);
    if (this.dialogs.some(isSame)) return Promise.resolve(undefined);
    return new Promise((done) => {
      const tell = done as OpenPage["done"];
      this.dialogs = [...this.dialogs, { id: ++this._count, name: name as string, props, isUrgent: false, done: tell }];
    });
  }

  closeDialog(id: number, result?: unknown) {
    const dialog = this.dialogs.find((one) => one.id === id);
    if (!dialog) return;
    this.dialogs = this.dialogs.filter((one) => one !== dialog);
    dialog.done(result);
  }
}
