import { reaction } from "mobx";
import { the } from "../../../../config/registry.ts";
import { isWeaponOrArmor, type QuickItem } from "../../../../models/items/quick_item.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { TabPage } from "../../page/page_module.ts";
import { reportItemCounts } from "./in_page/count_items.ts";
import { createScriptWithItemTools } from "./item_scripts.ts";

/** Minimum time between two counts of all items, across all tabs: each item needs a search on the game's website. */
const minCountAllIntervalMs = 10_000;
/** Delay between the last tap on an item and counting that item again. */
const recountDelayMs = 3000;
/** Time of the last count of all items, in any tab. Measured by `performance.now()`, not in epoch milliseconds. */
let lastFullCountMonotonicMs = Number.NEGATIVE_INFINITY;

export const areItemCountsEnabled = (): boolean => {
  const { quickItemsInventoryCheckEnabled, quickItemsHideCount } = the("SettingsProvider");
  return quickItemsInventoryCheckEnabled && !quickItemsHideCount;
};

export const canBeCounted = (item: QuickItem) => !item.isLoadout && !isWeaponOrArmor(item);

/**
 * Keeps the displayed amounts of the user's quick items current. A script in the tab's web page reads them from the
 * game.
 */
export class ItemCountUpdater {
  private readonly _page: TabPage;
  private readonly _recountTimersByItemName = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly _stopReaction: () => void;

  /** Counts all items whenever `areCountsVisible` starts to return true. */
  constructor(page: TabPage, areCountsVisible: () => boolean) {
    this._page = page;
    this._stopReaction = reaction(
      () => areCountsVisible() && areItemCountsEnabled(),
      (shouldCount) => shouldCount && this._countAllIfDue(),
      { fireImmediately: true },
    );
  }

  get areCountsEnabled() {
    return areItemCountsEnabled();
  }

  requestCounts(names: readonly string[]) {
    if (names.length > 0 && areItemCountsEnabled() && this._page.isOnGame) {
      unawaited(this._page.runScript(createScriptWithItemTools(reportItemCounts, names)), "item counts");
    }
  }

  scheduleRecountAfterUse(item: QuickItem) {
    const name = item.name ?? "";
    clearTimeout(this._recountTimersByItemName.get(name));
    if (!canBeCounted(item)) return;
    const countNow = () => {
      this._recountTimersByItemName.delete(name);
      this.requestCounts([name]);
    };
    this._recountTimersByItemName.set(name, setTimeout(countNow, recountDelayMs));
  }

  dispose() {
    this._stopReaction();
    for (const timer of this._recountTimersByItemName.values()) clearTimeout(timer);
  }

  private _countAllIfDue() {
    const now = performance.now();
    if (now - lastFullCountMonotonicMs < minCountAllIntervalMs) return;
    const names = the("QuickItemsProvider")
      .quickItems.filter(canBeCounted)
      .map(({ name }) => name ?? "");
    if (names.length > 0) lastFullCountMonotonicMs = now;
    this.requestCounts(names);
  }
}
