import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { QuickItem } from "../../models/items/quick_item.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import {
  getQuickItemKey,
  getQuickItemName,
  listAvailableQuickItems,
  type QuickItemOwner,
  quickItemLists,
} from "../../providers/quick_items/quick_item_lists.ts";
import "../../providers/quick_items/quick_items_provider.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";

export class QuickItemsOptionsState {
  readonly owner: QuickItemOwner;
  search = "";
  dialog: "wipe" | "hold" | { loadout: QuickItem } | null = null;
  /** Why the game's items couldn't be loaded; null without an error. */
  loadError: string | null = null;
  /**
   * Keys of items added since the page was opened. They stay in the list of available items, so that rows don't move
   * under the finger.
   */
  private _addedKeys: readonly string[] = [];
  private _items: readonly QuickItem[] | null = null;

  constructor(owner: QuickItemOwner) {
    this.owner = owner;
    makeAutoObservable<this, "_addedKeys" | "_items">(
      this,
      { owner: false, dialog: observableRef, _addedKeys: observableRef, _items: observableRef },
      { autoBind: true },
    );
  }

  get list() {
    return the(this.owner === "own" ? "QuickItemsProvider" : "QuickItemsProviderFaction");
  }

  get isLoading() {
    return this.owner === "faction" && this._items === null && this.loadError === null;
  }

  /** Items that the player can add here. Personal items are missing: they are added on the game's items page. */
  get availableItems(): readonly QuickItem[] {
    const text = this.search.trim().toLowerCase();
    const all = [...quickItemLists[this.owner].extras, ...(this._items ?? [])];
    const isOffered = (item: QuickItem) => !this.list.has(item) || this._addedKeys.includes(getQuickItemKey(item));
    return all.filter((item) => isOffered(item) && item.name?.toLowerCase().includes(text));
  }

  async load() {
    if (this.owner === "own") return;
    this.loadError = null;
    const items = await the("ItemCatalogue").get();
    runInAction(() => {
      if (items instanceof ApiError) this.loadError = items.zendraErrorDetails;
      else this._items = listAvailableQuickItems(this.owner, items);
    });
  }

  setSearch(text: string) {
    this.search = text;
  }

  add(item: QuickItem) {
    this._addedKeys = [...this._addedKeys, getQuickItemKey(item)];
    this.list.add(item);
  }

  remove(item: QuickItem) {
    const index = this.list.active.findIndex((one) => getQuickItemKey(one) === getQuickItemKey(item));
    this.list.remove(item);
    const text = `${getQuickItemName(item)} removed`;
    const undo = { text: "Undo", run: () => this.list.add(item, index) };
    showBrowserToast({ text, seconds: 6, action: undo });
  }

  openDialog(dialog: QuickItemsOptionsState["dialog"]) {
    this.dialog = dialog;
  }
  closeDialog() {
    this.dialog = null;
  }
  openWipeDialog() {
    if (this.list.active.length > 0) return this.openDialog("wipe");
    const text = "You have no active quick items, activate some!";
    showBrowserToast({ text, color: toastColors.orange, seconds: 2 });
  }
  wipe() {
    this.list.wipe();
    this.closeDialog();
  }
}
