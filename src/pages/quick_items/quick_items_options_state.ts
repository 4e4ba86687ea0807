import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { getQuickItemKey, type QuickItem } from "../../models/items/quick_item.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import {
  getQuickItemName,
  listAllAllowedQuickItems,
  type QuickItemOwner,
  quickItemListConfigs,
} from "../../providers/quick_items/quick_item_lists.ts";
import "../../providers/quick_items/quick_items_provider.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";

export class QuickItemsOptionsState {
  readonly itemOwner: QuickItemOwner;
  searchText = "";
  openedDialog: "removeAll" | "longPressMode" | { loadout: QuickItem } | null = null;
  /** Why the game's items couldn't be loaded; null without an error. */
  loadError: string | null = null;
  /**
   * Keys of items added since the page was opened. They stay in the list of available items, so that rows don't move
   * under the finger.
   */
  private _itemKeysAddedSinceOpening: readonly string[] = [];
  private _quickItemsFromCatalogue: readonly QuickItem[] | null = null;

  constructor(owner: QuickItemOwner) {
    this.itemOwner = owner;
    makeAutoObservable<this, "_itemKeysAddedSinceOpening" | "_quickItemsFromCatalogue">(
      this,
      {
        itemOwner: false,
        openedDialog: observableRef,
        _itemKeysAddedSinceOpening: observableRef,
        _quickItemsFromCatalogue: observableRef,
      },
      { autoBind: true },
    );
  }

  get quickItemsProvider() {
    return the(this.itemOwner === "own" ? "QuickItemsProvider" : "QuickItemsProviderFaction");
  }

  get areItemsLoading() {
    return this.itemOwner === "faction" && this._quickItemsFromCatalogue === null && this.loadError === null;
  }

  /**
   * Items that match the search and can be added. The personal list only offers loadouts; other personal items are
   * added on the game's items page.
   */
  get addableItemsMatchingSearch(): readonly QuickItem[] {
    const searchText = this.searchText.trim().toLowerCase();
    const allItems = [...quickItemListConfigs[this.itemOwner].extras, ...(this._quickItemsFromCatalogue ?? [])];
    const isItemOffered = (item: QuickItem) =>
      !this.quickItemsProvider.hasItem(item) || this._itemKeysAddedSinceOpening.includes(getQuickItemKey(item));
    return allItems.filter((item) => isItemOffered(item) && item.name?.toLowerCase().includes(searchText));
  }

  /** Loads the game's items for the faction's list. Does nothing for the personal list, which doesn't offer them. */
  async loadGameItemsForFactionList() {
    if (this.itemOwner === "own") return;
    this.loadError = null;
    const itemsResponse = await the("ItemCatalogue").getItems();
    runInAction(() => {
      if (itemsResponse instanceof ApiError) this.loadError = itemsResponse.zendraErrorDetails;
      else this._quickItemsFromCatalogue = listAllAllowedQuickItems(this.itemOwner, itemsResponse);
    });
  }

  setSearchText(text: string) {
    this.searchText = text;
  }

  addItem(item: QuickItem) {
    this._itemKeysAddedSinceOpening = [...this._itemKeysAddedSinceOpening, getQuickItemKey(item)];
    this.quickItemsProvider.addItem(item);
  }

  /** Removes an item, and shows a toast that offers to undo this. */
  removeItemWithUndo(item: QuickItem) {
    const index = this.quickItemsProvider.quickItems.findIndex(
      (quickItem) => getQuickItemKey(quickItem) === getQuickItemKey(item),
    );
    this.quickItemsProvider.removeItem(item);
    const text = `${getQuickItemName(item)} removed`;
    const undoAction = { text: "Undo", run: () => this.quickItemsProvider.addItem(item, index) };
    showBrowserToast({ text, seconds: 6, action: undoAction });
  }

  setOpenedDialog(dialog: QuickItemsOptionsState["openedDialog"]) {
    this.openedDialog = dialog;
  }
  closeDialog() {
    this.openedDialog = null;
  }
  openRemoveAllDialog() {
    if (this.quickItemsProvider.quickItems.length > 0) return this.setOpenedDialog("removeAll");
    const text = "You have no active quick items, activate some!";
    showBrowserToast({ text, color: toastPalette.orange, seconds: 2 });
  }
  removeAllItems() {
    this.quickItemsProvider.removeAllItems();
    this.closeDialog();
  }
}
