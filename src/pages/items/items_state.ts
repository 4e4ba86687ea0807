import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { ItemType } from "../../models/items/item_type.ts";
import type { Item } from "../../models/items/items_model.ts";
import { type ItemsSortType, itemsSortTypes } from "../../models/items/items_sort.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ItemMarketOffersState } from "./item_offers.ts";

/** An item with the values used for sorting and searching. */
export interface SearchableItem {
  id: string;
  displayName: string;
  type: ItemType;
  /** Lowercase name and id, used by the search. */
  searchableText: string;
  item: Item;
}

const createSearchableItem = ([id, item]: [string, Item]): SearchableItem => {
  const name = item.name ?? "";
  // Uses "OTHER" for types that the app doesn't know yet, because the game has added them recently.
  return { id, displayName: name, type: item.type ?? "OTHER", searchableText: `${name}\n${id}`.toLowerCase(), item };
};

type ItemSortKey<Type> = Type extends `${infer Name}Asc` ? Name : never;
const sortValueGetters: Record<ItemSortKey<ItemsSortType>, (entry: SearchableItem) => string | number> = {
  name: ({ displayName }) => displayName,
  category: ({ type }) => type,
  value: ({ item }) => item.marketValue ?? 0,
  // The total value of all such items in the game. The game doesn't report how many the user owns.
  totalValue: ({ item }) => (item.marketValue ?? 0) * (item.circulation ?? 0),
  circulation: ({ item }) => item.circulation ?? 0,
  id: ({ id }) => Number(id),
};

/** Sorts items. Items with equal values keep their order. */
function sortItems(entries: readonly SearchableItem[], sort: ItemsSortType): SearchableItem[] {
  const getSortValue = sortValueGetters[sort.slice(0, -3) as ItemSortKey<ItemsSortType>];
  const direction = sort.endsWith("Asc") ? 1 : -1;
  const sortableEntries = entries.map((entry) => ({ entry, value: getSortValue(entry) }));
  sortableEntries.sort((one, other) =>
    one.value < other.value ? -direction : one.value > other.value ? direction : 0,
  );
  return sortableEntries.map(({ entry }) => entry);
}

/**
 * Returns the stored sort order. Sorting by owned items no longer exists and becomes sorting by name. Any other unknown
 * value becomes descending by name.
 */
function parseStoredSort(stored: string): ItemsSortType {
  if (["", "ownedAsc", "ownedDes"].includes(stored)) return "nameAsc";
  return itemsSortTypes.find((type) => type === stored) ?? "nameDes";
}

/** State of the items page: all items of the game, sorted, searched and filtered. */
export class GameItemsPageState {
  /** Why the items couldn't be loaded last time; null if they could. Items from an earlier load stay visible. */
  lastRequestError: ApiError | null = null;
  searchText = "";
  sort: ItemsSortType = "nameAsc";
  hiddenCategories: readonly string[] = [];
  private _itemsById: ItemsById | null = null;
  private _pinnedIds: readonly string[] = [];
  readonly #openCardIds = observable.set<string>();
  readonly #marketOffersStatesByItemId = new Map<string, ItemMarketOffersState>();
  #settingsPromise: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_itemsById" | "_pinnedIds">(
      this,
      {
        lastRequestError: observableRef,
        hiddenCategories: observableRef,
        _itemsById: observableRef,
        _pinnedIds: observableRef,
      },
      { autoBind: true },
    );
  }

  /** Loads the items, from the cache if it is recent enough. Called whenever the user opens the page. */
  async load() {
    this.#settingsPromise ??= this._loadSettings();
    await this.#settingsPromise;
    const catalogue = the("ItemCatalogue");
    const items = await catalogue.getItems();
    runInAction(() => {
      if (!(items instanceof ApiError)) this._itemsById = items;
      this.lastRequestError = catalogue.lastRequestError;
    });
  }

  private async _loadSettings() {
    const [sort, hidden, pinned] = await Promise.all([
      prefs.getItemsSort(),
      prefs.getHiddenItemsCategories(),
      prefs.getPinnedItems(),
    ]);
    runInAction(() => {
      this.sort = parseStoredSort(sort);
      this.hiddenCategories = hidden;
      this._pinnedIds = pinned;
    });
  }

  get isLoaded() {
    return this._itemsById !== null;
  }

  /** All items by name. Other sort orders start from this list, so items with equal values are sorted by name. */
  private get _itemsSortedByName(): readonly SearchableItem[] {
    return sortItems([...(this._itemsById ?? [])].map(createSearchableItem), "nameAsc");
  }
  private get _allItemsInChosenOrder(): readonly SearchableItem[] {
    return this.sort === "nameAsc" ? this._itemsSortedByName : sortItems(this._itemsSortedByName, this.sort);
  }

  get pinnedItems(): readonly SearchableItem[] {
    return this._allItemsInChosenOrder.filter(({ id }) => this._pinnedIds.includes(id));
  }

  /** Items that aren't pinned and match the search and filters. */
  get filteredUnpinnedItems(): readonly SearchableItem[] {
    // Ignores the space that phone keyboards add after a completed word.
    const searchTerm = this.searchText.trim().toLowerCase();
    const matchesFilters = ({ id, type, searchableText }: SearchableItem) =>
      searchableText.includes(searchTerm) && !this.hiddenCategories.includes(type) && !this._pinnedIds.includes(id);
    return this._allItemsInChosenOrder.filter(matchesFilters);
  }

  /** Number of items in each category, in the game's order. */
  get gameItemCountsByCategory(): ReadonlyMap<ItemType, number> {
    const itemCounts = new Map<ItemType, number>();
    for (const item of this._itemsById?.values() ?? []) {
      const type = item.type ?? "OTHER";
      itemCounts.set(type, (itemCounts.get(type) ?? 0) + 1);
    }
    return itemCounts;
  }

  searchFor(text: string) {
    this.searchText = text;
  }

  sortBy(sort: ItemsSortType) {
    this.sort = sort;
    unawaited(prefs.setItemsSort(sort), "sort of the items");
  }

  setCategoryShown(type: ItemType, isShown: boolean) {
    const otherCategories = this.hiddenCategories.filter((one) => one !== type);
    this._setHiddenCategories(isShown ? otherCategories : [...otherCategories, type]);
  }
  setAllCategoriesShown(isShown: boolean) {
    this._setHiddenCategories(isShown ? [] : [...this.gameItemCountsByCategory.keys()]);
  }
  private _setHiddenCategories(types: readonly string[]) {
    this.hiddenCategories = types;
    unawaited(prefs.setHiddenItemsCategories(types), "hidden items");
  }

  pinItem(id: string) {
    this._setPinnedIds([...this.pinnedItems.map((entry) => entry.id), id]);
  }
  unpinItem(id: string) {
    this._setPinnedIds(this.pinnedItems.map((entry) => entry.id).filter((one) => one !== id));
  }
  private _setPinnedIds(ids: readonly string[]) {
    this._pinnedIds = ids;
    unawaited(prefs.setPinnedItems(ids), "pinned items");
  }

  isCardOpen(id: string): boolean {
    return this.#openCardIds.has(id);
  }
  /** Opens or closes an item's card. Opening it loads the item's market offers. */
  toggleCard({ id, item }: SearchableItem) {
    if (this.#openCardIds.delete(id)) return;
    this.#openCardIds.add(id);
    if (item.tradeable) unawaited(this.getMarketOffersState(id).refresh(), "offers");
  }

  /** Returns an item's market offers. They are kept when the card closes and shown again until newer ones arrive. */
  getMarketOffersState(id: string): ItemMarketOffersState {
    const offers = this.#marketOffersStatesByItemId.get(id) ?? new ItemMarketOffersState(Number(id) || 0);
    this.#marketOffersStatesByItemId.set(id, offers);
    return offers;
  }
}
