import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { QuickItem } from "../../models/items/quick_item.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { entriesOf, keyOf, type QuickItemOwner, quickItemLists } from "../../providers/quick_items/quick_item_lists.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";

/** How long an entry takes to fade out of the list. A second tap then doesn't fall on the next one. */
const fadeMs = 300;

export class QuickItemsOptionsState {
  readonly owner: QuickItemOwner;
  search = "";
  dialog: "wipe" | "hold" | { loadout: QuickItem } | null = null;
  /** Why the game's items are missing from what can be added. */
  problem: string | null = null;
  private _leaving: readonly QuickItem[] = [];
  private _items: readonly QuickItem[] | null = null;

  constructor(owner: QuickItemOwner) {
    this.owner = owner;
    makeAutoObservable<this, "_leaving" | "_items">(
      this,
      { owner: false, dialog: observableRef, _leaving: observableRef, _items: observableRef },
      { autoBind: true },
    );
  }

  get list() {
    return the(this.owner === "own" ? "QuickItemsProvider" : "QuickItemsProviderFaction");
  }

  get isLoading() {
    return this.owner === "faction" && this._items === null && this.problem === null;
  }

  /** The player's own items are picked from the game's page. */
  get offered(): readonly QuickItem[] {
    const text = this.search.toLowerCase();
    const all = [...quickItemLists[this.owner].extras, ...(this._items ?? [])];
    return all.filter((item) => !this.list.has(item) && item.name?.toLowerCase().includes(text));
  }

  async load() {
    if (this.owner === "own") return;
    this.problem = null;
    const items = await the("ItemCatalogue").get();
    runInAction(() => {
      if (items instanceof ApiError) this.problem = items.zendraErrorDetails;
      else this._items = entriesOf(this.owner, items);
    });
  }

  setSearch(text: string) {
    this.search = text;
  }

  isLeaving(item: QuickItem) {
    return this._leaving.some((one) => keyOf(one) === keyOf(item));
  }
  async add(item: QuickItem) {
    if (this.isLeaving(item)) return;
    this._leaving = [...this._leaving, item];
    await new Promise((done) => setTimeout(done, fadeMs));
    runInAction(() => {
      this.list.add(item);
      this._leaving = this._leaving.filter((one) => one !== item);
    });
  }

  open(dialog: QuickItemsOptionsState["dialog"]) {
    this.dialog = dialog;
  }
  close() {
    this.dialog = null;
  }
  openWipe() {
    if (this.list.active.length > 0) return this.open("wipe");
    const text = "You have no active quick items, activate some!";
    showBrowserToast({ text, color: toastColors.orange, seconds: 2 });
  }
  wipe() {
    this.list.wipe();
    this.close();
  }
}
