import { reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import type { QuickItem } from "../../../../models/items/quick_item.ts";
import { isWeaponOrArmor } from "../../../../providers/quick_items/quick_item_lists.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { ToolPage } from "../../page/page_module.ts";
import { countItems } from "./in_page/count_items.ts";
import { itemScript } from "./item_scripts.ts";

/** Each name costs the game a search: all are counted once in that time, whichever tab asks. */
const allEveryMs = 10_000;
/** The last of several taps on an item is followed by one count. */
const afterUseMs = 3000;
let allCountedMs = Number.NEGATIVE_INFINITY;

export const countsAreShown = (): boolean => {
  const { quickItemsInventoryCheckEnabled, quickItemsHideCount } = the("SettingsProvider");
  return quickItemsInventoryCheckEnabled && !quickItemsHideCount;
};

export const isCounted = (item: QuickItem) => !item.isLoadout && !isWeaponOrArmor(item);

/** Keeps the numbers on the player's own quick items current, by what the game says in a tab's page. */
export class ItemCounts {
  private readonly _page: ToolPage;
  private readonly _soon = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly _stop: () => void;

  /** `isWanted`: the player sees them. */
  constructor(page: ToolPage, isWanted: () => boolean) {
    this._page = page;
    this._stop = reaction(
      () => isWanted() && countsAreShown(),
      (is) => is && this._countAll(),
      { fireImmediately: true },
    );
  }

  get areShown() {
    return countsAreShown();
  }

  count(names: readonly string[]) {
    if (names.length > 0 && countsAreShown() && this._page.isOnGame) {
      unawaited(this._page.runScript(itemScript(countItems, names)), "item counts");
    }
  }

  countSoon(item: QuickItem) {
    const name = item.name ?? "";
    clearTimeout(this._soon.get(name));
    if (!isCounted(item)) return;
    const count = () => {
      this._soon.delete(name);
      this.count([name]);
    };
    this._soon.set(name, setTimeout(count, afterUseMs));
  }

  dispose() {
    this._stop();
    for (const timer of this._soon.values()) clearTimeout(timer);
  }

  private _countAll() {
    const now = performance.now();
    if (now - allCountedMs < allEveryMs) return;
    const names = the("QuickItemsProvider")
      .active.filter(isCounted)
      .map(({ name }) => name ?? "");
    if (names.length > 0) allCountedMs = now;
    this.count(names);
  }
}
