import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { registerImportedProviderFactory, the } from "../../config/registry.ts";
import { getQuickItemKey, isFactionRefill, isWeaponOrArmor, QuickItem } from "../../models/items/quick_item.ts";
import { getRawAccessors } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable } from "../../services/stored_list.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { convertCatalogueItemIfAllowed, type QuickItemOwner, quickItemListConfigs } from "./quick_item_lists.ts";

/** Details of an item that the user picked on the game's items page. */
export interface PickedItem {
  itemId: number;
  /** Id of this individual piece, empty if the game gives the item none. */
  instanceId: string;
  /** The `armoryid` attribute of the item's row on the web page. */
  armoryId: string | null;
  /**
   * Id of the item's row on the web page. It begins with "g" for a stack with a quantity, with "u" for a single item.
   */
  rowKey: string;
  quantity: number | null;
  damage: number | null;
  accuracy: number | null;
  defense: number | null;
}

/** Name of a former quick item, which separate refills for energy and nerve have replaced. */
const obsoleteRefillItemName = "Faction points refill";

function parseQuickItem(text: string): QuickItem | undefined {
  const item = QuickItem.fromJson(readJsonObject(text));
  // Returned as readable, so that it is removed without a message about damaged data.
  if (item.name === obsoleteRefillItemName) return item;
  const { number, loadoutNumber } = item;
  const isValidItem = item.isLoadout
    ? loadoutNumber && loadoutNumber > 0 && loadoutNumber < 10
    : isFactionRefill(item) || number;
  return isValidItem ? { ...item, active: true, visible: true } : undefined;
}

/** The user's one-tap buttons for items, shown above the game's items page or above the faction's armoury. */
export class QuickItemsProvider {
  /** The quick items in the user's order. Every change replaces the array and the changed records. */
  quickItems: readonly QuickItem[] = [];
  isLoaded = false;
  /** Resolves when the stored list is loaded. Changes from web pages wait for that. */
  readonly whenLoaded: Promise<void>;
  readonly itemOwner: QuickItemOwner;

  constructor(owner: QuickItemOwner) {
    this.itemOwner = owner;
    makeAutoObservable(this, { quickItems: observableRef, whenLoaded: false, itemOwner: false }, { autoBind: true });
    this.whenLoaded = this._loadItems();
    unawaited(this.whenLoaded, "quick items");
  }

  hasItem(item: QuickItem): boolean {
    return this.quickItems.some((entry) => getQuickItemKey(entry) === getQuickItemKey(item));
  }

  addItem(item: QuickItem, index = this.quickItems.length) {
    if (!this.hasItem(item)) this._setAndSaveItems(this.quickItems.toSpliced(index, 0, { ...item, active: true }));
  }
  removeItem(item: QuickItem) {
    this._setAndSaveItems(this.quickItems.filter((entry) => getQuickItemKey(entry) !== getQuickItemKey(item)));
  }
  /** Moves an entry. `toIndex` is its index in the list after its removal. */
  moveItem(fromIndex: number, toIndex: number) {
    this._setAndSaveItems(this.quickItems.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, this.quickItems[fromIndex]!));
  }
  removeAllItems() {
    this._setAndSaveItems([]);
  }
  renameLoadout(number: number, loadoutName: string) {
    this._changeEachItem((item) => (item.isLoadout && item.loadoutNumber === number ? { loadoutName } : {}));
  }

  /**
   * Adds an item that the user picked on the game's items page. If the list already contains the item ("duplicate"),
   * only its details are updated. "missing" means that the list accepts no such items.
   */
  async addPickedItem(pickedItem: PickedItem): Promise<"added" | "duplicate" | "missing" | ApiError> {
    await this.whenLoaded;
    const items = await the("ItemCatalogue").getItems();
    if (items instanceof ApiError) return items;
    const id = String(pickedItem.itemId);
    const catalogueItem = convertCatalogueItemIfAllowed(this.itemOwner, id, items.get(id));
    if (!catalogueItem) return "missing";

    const { instanceId, armoryId, quantity, damage, accuracy, defense } = pickedItem;
    const isGrouped = pickedItem.rowKey.startsWith("g") && !isWeaponOrArmor(catalogueItem);
    const pickedDetails = { instanceId: instanceId || null, armoryId, damage, accuracy, defense };
    const item = { ...catalogueItem, ...pickedDetails, isGrouped, inventory: isGrouped ? quantity : null };
    if (!this.hasItem(item)) {
      this.addItem(item);
      return "added";
    }
    // Keeps the known details that the web page left out this time.
    const knownDetails = Object.fromEntries(Object.entries(pickedDetails).filter(([, value]) => value !== null));
    const inventoryChange = isGrouped && quantity === null ? {} : { inventory: item.inventory };
    this._changeEachItem((entry) =>
      getQuickItemKey(entry) === getQuickItemKey(item) ? { ...knownDetails, ...inventoryChange, isGrouped } : {},
    );
    return "duplicate";
  }

  /**
   * Updates the quantity that the user has of an item. `isGrouped` is null if the game didn't say whether the item is a
   * stack.
   */
  async updateQuantity(name: string, quantity: number, isGrouped: boolean | null) {
    await this.whenLoaded;
    this._changeEachItem((item) => {
      if (item.name !== name || item.isLoadout) return {};
      const isStack = !isWeaponOrArmor(item) && (isGrouped ?? item.isGrouped);
      return { isGrouped: isStack, inventory: isStack ? quantity : null };
    });
  }

  /** Updates the item's instance id, because the game changes some of these ids when the item is used. */
  async updateInstanceId(number: number, instanceId: string) {
    await this.whenLoaded;
    this._changeEachItem((item) => (item.number === number && !isWeaponOrArmor(item) ? { instanceId } : {}));
  }

  private async _loadItems() {
    const storedTexts = await getRawAccessors(quickItemListConfigs[this.itemOwner].key).read();
    const items = await readEntriesSavingUnreadable(
      `quick_items_${this.itemOwner}_unreadable`,
      storedTexts,
      parseQuickItem,
    );
    const itemsByKey = new Map(
      items.filter(({ name }) => name !== obsoleteRefillItemName).map((item) => [getQuickItemKey(item), item]),
    );
    runInAction(() => {
      this.quickItems = [...itemsByKey.values()];
      this.isLoaded = true;
    });
  }

  /** Merges the fields that `getChange` returns into each item. Saves the list only if an item has changed. */
  private _changeEachItem(getChange: (item: QuickItem) => Partial<QuickItem>) {
    const newItems = this.quickItems.map((item) => {
      const hasChanged = Object.entries(getChange(item)).some(
        ([field, value]) => item[field as keyof QuickItem] !== value,
      );
      return hasChanged ? { ...item, ...getChange(item) } : item;
    });
    if (newItems.some((item, index) => item !== this.quickItems[index])) this._setAndSaveItems(newItems);
  }

  private _setAndSaveItems(newItems: readonly QuickItem[]) {
    this.quickItems = newItems;
    const itemTexts = newItems.map((item) => writeJson(QuickItem.toJson(item)));
    unawaited(getRawAccessors(quickItemListConfigs[this.itemOwner].key).write(itemTexts), "quick items");
  }
}

registerImportedProviderFactory("QuickItemsProvider", () => new QuickItemsProvider("own"));
registerImportedProviderFactory("QuickItemsProviderFaction", () => new QuickItemsProvider("faction"));
