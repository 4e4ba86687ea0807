import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { ItemType } from "../../models/items/item_type.ts";
import type { Item } from "../../models/items/items_model.ts";
import { type ItemsSortType, itemsSortTypes } from "../../models/items/items_sort.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ItemOffers } from "./item_offers.ts";

/** An item as the list sorts and finds it. */
export interface Entry {
  id: string;
  name: string;
  type: ItemType;
  /** What a search looks through. */
  text: string;
  item: Item;
}

const entryOf = ([id, item]: [string, Item]): Entry => {
  const name = item.name ?? "";
  // One of a kind that the game has added since then has a place, too.
  return { id, name, type: item.type ?? "OTHER", text: `${name}\n${id}`.toLowerCase(), item };
};

type By<Type> = Type extends `${infer Name}Asc` ? Name : never;
const values: Record<By<ItemsSortType>, (entry: Entry) => string | number> = {
  name: ({ name }) => name,
  category: ({ type }) => type,
  value: ({ item }) => item.marketValue ?? 0,
  // Nobody tells how many the player has: it is that of all there are.
  totalValue: ({ item }) => (item.marketValue ?? 0) * (item.circulation ?? 0),
  circulation: ({ item }) => item.circulation ?? 0,
  id: ({ id }) => Number(id),
};

/** Equal ones stay as they stood. */
function sorted(entries: readonly Entry[], sort: ItemsSortType): Entry[] {
  const value = values[sort.slice(0, -3) as By<ItemsSortType>];
  const way = sort.endsWith("Asc") ? 1 : -1;
  const order = entries.map((entry) => ({ entry, value: value(entry) }));
  order.sort((one, other) => (one.value < other.value ? -way : one.value > other.value ? way : 0));
  return order.map(({ entry }) => entry);
}

/** Once there were sorts by what the player owns. */
function sortOf(stored: string): ItemsSortType {
  if (["", "ownedAsc", "ownedDes"].includes(stored)) return "nameAsc";
  return itemsSortTypes.find((type) => type === stored) ?? "nameDes";
}

/** The game's items, in the player's order and choice. */
export class ItemsState {
  /** Why the items are missing, or older than they could be. */
  fault: ApiError | null = null;
  search = "";
  sort: ItemsSortType = "nameAsc";
  hidden: readonly string[] = [];
  private _items: ItemsById | null = null;
  private _pinned: readonly string[] = [];
  private readonly _open = observable.set<string>();
  private readonly _offers = new Map<string, ItemOffers>();
  private _recalled: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_items" | "_pinned" | "_open" | "_offers" | "_recalled">(
      this,
      {
        fault: observableRef,
        hidden: observableRef,
        _items: observableRef,
        _pinned: observableRef,
        _open: false,
        _offers: false,
        _recalled: false,
      },
      { autoBind: true },
    );
  }

  /** Each time the player comes to the page: the catalogue knows whether there can be news. */
  async load() {
    this._recalled ??= this._recall();
    await this._recalled;
    const catalogue = the("ItemCatalogue");
    const items = await catalogue.get();
    runInAction(() => {
      if (!(items instanceof ApiError)) this._items = items;
      this.fault = catalogue.lastError;
    });
  }

  private async _recall() {
    const [sort, hidden, pinned] = await Promise.all([
      prefs.getItemsSort(),
      prefs.getHiddenItemsCategories(),
      prefs.getPinnedItems(),
    ]);
    runInAction(() => {
      this.sort = sortOf(sort);
      this.hidden = hidden;
      this._pinned = pinned;
    });
  }

  get isLoaded() {
    return this._items !== null;
  }

  /** By name, so that the equal ones of another order stand in this one. */
  private get _entries(): readonly Entry[] {
    return sorted([...(this._items ?? [])].map(entryOf), "nameAsc");
  }
  private get _sorted(): readonly Entry[] {
    return this.sort === "nameAsc" ? this._entries : sorted(this._entries, this.sort);
  }

  get pinned(): readonly Entry[] {
    return this._sorted.filter(({ id }) => this._pinned.includes(id));
  }

  /** What isn't pinned and passes search and filter. */
  get found(): readonly Entry[] {
    // Phones put a blank behind a word that they complete.
    const text = this.search.trim().toLowerCase();
    const isFound = ({ id, type, text: own }: Entry) =>
      own.includes(text) && !this.hidden.includes(type) && !this._pinned.includes(id);
    return this._sorted.filter(isFound);
  }

  /** How many there are of each, in the catalogue's order. */
  get categories(): ReadonlyMap<ItemType, number> {
    const counts = new Map<ItemType, number>();
    for (const item of this._items?.values() ?? []) {
      const type = item.type ?? "OTHER";
      counts.set(type, (counts.get(type) ?? 0) + 1);
    }
    return counts;
  }

  searchFor(text: string) {
    this.search = text;
  }

  sortBy(sort: ItemsSortType) {
    this.sort = sort;
    unawaited(prefs.setItemsSort(sort), "sort of the items");
  }

  showCategory(type: ItemType, isShown: boolean) {
    const others = this.hidden.filter((one) => one !== type);
    this._hide(isShown ? others : [...others, type]);
  }
  showAll(isShown: boolean) {
    this._hide(isShown ? [] : [...this.categories.keys()]);
  }
  private _hide(types: readonly string[]) {
    this.hidden = types;
    unawaited(prefs.setHiddenItemsCategories(types), "hidden items");
  }

  pin(id: string) {
    this._keep([...this.pinned.map((entry) => entry.id), id]);
  }
  unpin(id: string) {
    this._keep(this.pinned.map((entry) => entry.id).filter((one) => one !== id));
  }
  private _keep(ids: readonly string[]) {
    this._pinned = ids;
    unawaited(prefs.setPinnedItems(ids), "pinned items");
  }

  isOpen(id: string): boolean {
    return this._open.has(id);
  }
  toggle({ id, item }: Entry) {
    if (this._open.delete(id)) return;
    this._open.add(id);
    if (item.tradeable) unawaited(this.offersOf(id).ask(), "offers");
  }

  /** They outlive a closed card: when it opens again, they stand there until there are newer ones. */
  offersOf(id: string): ItemOffers {
    const offers = this._offers.get(id) ?? new ItemOffers(Number(id) || 0);
    this._offers.set(id, offers);
    return offers;
  }
}
