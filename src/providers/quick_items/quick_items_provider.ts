import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { provideWithPages, the } from "../../config/registry.ts";
import { QuickItem } from "../../models/items/quick_item.ts";
import { plainAccess } from "../../services/prefs.ts";
import { readableOf } from "../../services/stored_list.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { entryOf, isPiece, isRefill, keyOf, type QuickItemOwner, quickItemLists } from "./quick_item_lists.ts";

/** What the game's page tells of an item that the player picked there. */
export interface PickedItem {
  number: number;
  /** Of this very piece; empty: it has none. */
  instanceId: string;
  armoryId: string | null;
  /** "g...": a stack with a quantity, "u...": a single one. */
  rowKey: string;
  quantity: number | null;
  damage: number | null;
  accuracy: number | null;
  defense: number | null;
}

/** Replaced by one refill for energy and one for nerve. */
const retired = "Faction points refill";

function readEntry(text: string): QuickItem | undefined {
  const item = QuickItem.fromJson(readJsonObject(text));
  const { number, loadoutNumber } = item;
  const isKnown = item.isLoadout ? loadoutNumber && loadoutNumber > 0 && loadoutNumber < 10 : isRefill(item) || number;
  return isKnown ? { ...item, active: true, visible: true } : undefined;
}

/** The player's one-tap buttons above the items page, or those above the faction's armoury. */
export class QuickItemsProvider {
  /** In the player's order. A change gives another record and another list. */
  active: readonly QuickItem[] = [];
  isLoaded = false;
  /** What pages change waits for it; the player sees nothing to change before. */
  readonly loaded: Promise<void>;
  readonly owner: QuickItemOwner;

  constructor(owner: QuickItemOwner) {
    this.owner = owner;
    makeAutoObservable(this, { active: observableRef, loaded: false, owner: false }, { autoBind: true });
    this.loaded = this._load();
    unawaited(this.loaded, "quick items");
  }

  has(item: QuickItem): boolean {
    return this.active.some((one) => keyOf(one) === keyOf(item));
  }

  add(item: QuickItem, place = this.active.length) {
    if (!this.has(item)) this._change(this.active.toSpliced(place, 0, { ...item, active: true }));
  }
  remove(item: QuickItem) {
    this._change(this.active.filter((one) => keyOf(one) !== keyOf(item)));
  }
  /** `to` counts in the list without it. */
  move(from: number, to: number) {
    this._change(this.active.toSpliced(from, 1).toSpliced(to, 0, this.active[from]!));
  }
  wipe() {
    this._change([]);
  }
  nameLoadout(number: number, loadoutName: string) {
    this._changeEach((item) => (item.isLoadout && item.loadoutNumber === number ? { loadoutName } : {}));
  }

  async pick(picked: PickedItem): Promise<"added" | "duplicate" | "missing" | ApiError> {
    await this.loaded;
    const items = await the("ItemCatalogue").get();
    if (items instanceof ApiError) return items;
    const id = String(picked.number);
    const known = entryOf(this.owner, id, items.get(id));
    if (!known) return "missing";

    const { instanceId, armoryId, quantity, damage, accuracy, defense } = picked;
    const isGrouped = picked.rowKey.startsWith("g") && !isPiece(known);
    const told = { instanceId: instanceId || null, armoryId, damage, accuracy, defense };
    const item = { ...known, ...told, isGrouped, inventory: isGrouped ? quantity : null };
    if (!this.has(item)) {
      this.add(item);
      return "added";
    }
    // What the page didn't say this time still holds.
    const news = Object.fromEntries(Object.entries(told).filter(([, value]) => value !== null));
    const count = isGrouped && quantity === null ? {} : { inventory: item.inventory };
    this._changeEach((one) => (keyOf(one) === keyOf(item) ? { ...news, ...count, isGrouped } : {}));
    return "duplicate";
  }

  /** How many of an item the player has. `isGrouped` null: the game didn't say. */
  async count(name: string, quantity: number, isGrouped: boolean | null) {
    await this.loaded;
    this._changeEach((item) => {
      if (item.name !== name || item.isLoadout) return {};
      const isStack = !isPiece(item) && (isGrouped ?? item.isGrouped);
      return { isGrouped: isStack, inventory: isStack ? quantity : null };
    });
  }

  /** The game gives some items a new id as they are used. */
  async identify(number: number, instanceId: string) {
    await this.loaded;
    this._changeEach((item) => (item.number === number && !isPiece(item) ? { instanceId } : {}));
  }

  private async _load() {
    const texts = await plainAccess(quickItemLists[this.owner].key).read();
    const items = await readableOf(`quick_items_${this.owner}_unreadable`, texts, readEntry);
    const byKey = new Map(items.filter(({ name }) => name !== retired).map((item) => [keyOf(item), item]));
    runInAction(() => {
      this.active = [...byKey.values()];
      this.isLoaded = true;
    });
  }

  private _changeEach(change: (item: QuickItem) => Partial<QuickItem>) {
    const next = this.active.map((item) => {
      const isNew = Object.entries(change(item)).some(([field, value]) => item[field as keyof QuickItem] !== value);
      return isNew ? { ...item, ...change(item) } : item;
    });
    if (next.some((item, place) => item !== this.active[place])) this._change(next);
  }

  private _change(next: readonly QuickItem[]) {
    this.active = next;
    const texts = next.map((item) => writeJson(QuickItem.toJson(item)));
    unawaited(plainAccess(quickItemLists[this.owner].key).write(texts), "quick items");
  }
}

provideWithPages("QuickItemsProvider", () => new QuickItemsProvider("own"));
provideWithPages("QuickItemsProviderFaction", () => new QuickItemsProvider("faction"));
