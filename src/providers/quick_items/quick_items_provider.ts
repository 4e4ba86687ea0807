import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { provideForPages, the } from "../../config/registry.ts";
import { QuickItem } from "../../models/items/quick_item.ts";
import { getPlainAccessors } from "../../services/prefs.ts";
import { readEntries } from "../../services/stored_list.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import {
  getQuickItemKey,
  isRefill,
  isWeaponOrArmor,
  type QuickItemOwner,
  quickItemLists,
  toQuickItem,
} from "./quick_item_lists.ts";

/** Details of an item that the user picked on the game's items page. */
export interface PickedItem {
  number: number;
  /** Id of this individual piece, empty if the game gives the item none. */
  instanceId: string;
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
const retiredItemName = "Faction points refill";

function parseQuickItem(text: string): QuickItem | undefined {
  const item = QuickItem.fromJson(readJsonObject(text));
  const { number, loadoutNumber } = item;
  const isKnown = item.isLoadout ? loadoutNumber && loadoutNumber > 0 && loadoutNumber < 10 : isRefill(item) || number;
  return isKnown ? { ...item, active: true, visible: true } : undefined;
}

/** The user's one-tap buttons for items, shown above the game's items page or above the faction's armoury. */
export class QuickItemsProvider {
  /** The quick items in the user's order. Every change replaces the array and the changed records. */
  active: readonly QuickItem[] = [];
  isLoaded = false;
  /** Resolves when the stored list is loaded. Changes from web pages wait for that. */
  readonly loaded: Promise<void>;
  readonly owner: QuickItemOwner;

  constructor(owner: QuickItemOwner) {
    this.owner = owner;
    makeAutoObservable(this, { active: observableRef, loaded: false, owner: false }, { autoBind: true });
    this.loaded = this._load();
    unawaited(this.loaded, "quick items");
  }

  has(item: QuickItem): boolean {
    return this.active.some((entry) => getQuickItemKey(entry) === getQuickItemKey(item));
  }

  add(item: QuickItem, index = this.active.length) {
    if (!this.has(item)) this._setItems(this.active.toSpliced(index, 0, { ...item, active: true }));
  }
  remove(item: QuickItem) {
    this._setItems(this.active.filter((entry) => getQuickItemKey(entry) !== getQuickItemKey(item)));
  }
  /** Moves an entry. `toIndex` is its index in the list after its removal. */
  move(fromIndex: number, toIndex: number) {
    this._setItems(this.active.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, this.active[fromIndex]!));
  }
  wipe() {
    this._setItems([]);
  }
  renameLoadout(number: number, loadoutName: string) {
    this._updateItems((item) => (item.isLoadout && item.loadoutNumber === number ? { loadoutName } : {}));
  }

  async addPickedItem(picked: PickedItem): Promise<"added" | "duplicate" | "missing" | ApiError> {
    await this.loaded;
    const items = await the("ItemCatalogue").get();
    if (items instanceof ApiError) return items;
    const id = String(picked.number);
    const catalogueItem = toQuickItem(this.owner, id, items.get(id));
    if (!catalogueItem) return "missing";

    const { instanceId, armoryId, quantity, damage, accuracy, defense } = picked;
    const isGrouped = picked.rowKey.startsWith("g") && !isWeaponOrArmor(catalogueItem);
    const pickedDetails = { instanceId: instanceId || null, armoryId, damage, accuracy, defense };
    const item = { ...catalogueItem, ...pickedDetails, isGrouped, inventory: isGrouped ? quantity : null };
    if (!this.has(item)) {
      this.add(item);
      return "added";
    }
    // Keeps the known details that the web page left out this time.
    const knownDetails = Object.fromEntries(Object.entries(pickedDetails).filter(([, value]) => value !== null));
    const inventoryChange = isGrouped && quantity === null ? {} : { inventory: item.inventory };
    this._updateItems((entry) =>
      getQuickItemKey(entry) === getQuickItemKey(item) ? { ...knownDetails, ...inventoryChange, isGrouped } : {},
    );
    return "duplicate";
  }

  /**
   * Updates the quantity that the user has of an item. `isGrouped` is null if the game didn't say whether the item is a
   * stack.
   */
  async updateQuantity(name: string, quantity: number, isGrouped: boolean | null) {
    await this.loaded;
    this._updateItems((item) => {
      if (item.name !== name || item.isLoadout) return {};
      const isStack = !isWeaponOrArmor(item) && (isGrouped ?? item.isGrouped);
      return { isGrouped: isStack, inventory: isStack ? quantity : null };
    });
  }

  /** Updates the item's instance id, because the game changes some of these ids when the item is used. */
  async updateInstanceId(number: number, instanceId: string) {
    await this.loaded;
    this._updateItems((item) => (item.number === number && !isWeaponOrArmor(item) ? { instanceId } : {}));
  }

  private async _load() {
    const texts = await getPlainAccessors(quickItemLists[this.owner].key).read();
    const items = await readEntries(`quick_items_${this.owner}_unreadable`, texts, parseQuickItem);
    const byKey = new Map(
      items.filter(({ name }) => name !== retiredItemName).map((item) => [getQuickItemKey(item), item]),
    );
    runInAction(() => {
      this.active = [...byKey.values()];
      this.isLoaded = true;
    });
  }

  private _updateItems(change: (item: QuickItem) => Partial<QuickItem>) {
    const newItems = this.active.map((item) => {
      const isNew = Object.entries(change(item)).some(([field, value]) => item[field as keyof QuickItem] !== value);
      return isNew ? { ...item, ...change(item) } : item;
    });
    if (newItems.some((item, index) => item !== this.active[index])) this._setItems(newItems);
  }

  private _setItems(newItems: readonly QuickItem[]) {
    this.active = newItems;
    const texts = newItems.map((item) => writeJson(QuickItem.toJson(item)));
    unawaited(getPlainAccessors(quickItemLists[this.owner].key).write(texts), "quick items");
  }
}

provideForPages("QuickItemsProvider", () => new QuickItemsProvider("own"));
provideForPages("QuickItemsProviderFaction", () => new QuickItemsProvider("faction"));
