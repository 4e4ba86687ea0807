import type { createPageScriptHelpers } from "../../../page/page_script_helpers.ts";
import type { ItemTools } from "./item_tools.ts";

/** Decides which items can become quick items. */
export interface PickableItemFilter {
  categories: readonly string[];
  /** Lower-case names of items that can be picked although their category isn't listed. */
  extraItemNames: readonly string[];
}

/**
 * Runs in the items page. Adds an "ADD QUICK" button to each item that can become a quick item, or removes the buttons
 * if `pickableItemFilter` is null. Returns the result as a code: the buttons can't be added in the page's grid view.
 */
export function turnQuickItemPickerOnOrOff(
  { findItemRows, getItemName, getItemId, callApp }: ItemTools,
  createHelpers: typeof createPageScriptHelpers,
  pickableItemFilter: PickableItemFilter | null,
) {
  const page = window as unknown as { __zendrakuvo?: { itemPicker?: AbortController } };
  page.__zendrakuvo ??= {};
  const app = page.__zendrakuvo;
  if (!pickableItemFilter) {
    app.itemPicker?.abort();
    return "picker-disabled";
  }
  const isGridView = () => document.querySelector(".link-icon-svg:is(.thumbnails, .thumbnails-icon).active") !== null;
  if (isGridView()) return "grid-mode";
  if (app.itemPicker) return "picker-already-active";
  // Stops if the user has opened another page before this script started.
  if (!location.pathname.endsWith("/item.php")) return "picker-error";

  const pickerController = new AbortController();
  const { signal } = pickerController;
  const { onEnd, addStyles, runOnChanges } = createHelpers(signal);
  const buttonClass = "kuvo-item-picker-btn";
  addStyles(`
    li[data-item]:has(> .${buttonClass}) { position: relative; }
    li[data-item]:has(> .${buttonClass}) :is(.actions-wrap, .actions, .action-wrap, .item-actions) { visibility: hidden; }
    .${buttonClass} { position: absolute; right: 6px; top: 50%; transform: translateY(-50%); z-index: 9; min-width: 92px;
      height: 32px; border: 1px solid #ff8000; border-radius: 10px; background: #2b2012; color: #ff9d3c; cursor: pointer;
      font: bold 11px Arial, sans-serif; }`);

  const addItemButtons = () => {
    if (isGridView()) return pickerController.abort();
    for (const row of findItemRows()) {
      const name = getItemName(row);
      const { category = "" } = row.dataset;
      if (
        !pickableItemFilter.categories.includes(category) &&
        !pickableItemFilter.extraItemNames.includes(name.toLowerCase())
      )
        continue;
      if (row.querySelector(`:scope > .${buttonClass}`)) continue;
      const button = document.createElement("button");
      button.type = "button";
      button.className = buttonClass;
      button.textContent = "ADD QUICK";
      button.setAttribute("aria-label", `Add ${name} to quick items`);
      row.append(button);
    }
  };
  const getBonus = (row: HTMLElement, kind: string) => {
    const text = row.querySelector(`.bonuses-wrap li:has([class*="${kind}"]) span`)?.textContent ?? "";
    const value = Number.parseFloat(text);
    return Number.isNaN(value) ? null : value;
  };
  const addTappedItem = (event: Event) => {
    const button = (event.target as Element).closest(`.${buttonClass}`);
    if (!button) return;
    // Prevents the tap from opening the item's row.
    event.preventDefault();
    event.stopImmediatePropagation();
    const row = button.closest<HTMLElement>("li[data-item]")!;
    const { item, category, rowkey = "", qty = "", armoryid = null } = row.dataset;
    // Leaves out the ids of temporary items, as the game changes them with each use.
    const isTemporary = category === "Temporary";
    const quantity = Number.parseInt(qty, 10);
    void callApp("quickItemPicker", {
      item,
      name: getItemName(row),
      rowKey: rowkey,
      qty: Number.isNaN(quantity) ? null : quantity,
      instanceId: isTemporary ? "" : getItemId(row),
      armoryId: isTemporary ? null : armoryid,
      damage: getBonus(row, "damage"),
      accuracy: getBonus(row, "accuracy"),
      defense: getBonus(row, "defence"),
    });
  };

  onEnd(() => {
    for (const button of document.querySelectorAll(`.${buttonClass}`)) button.remove();
    delete app.itemPicker;
    void callApp("quickItemPickerCleanup", "disabled");
  });
  app.itemPicker = pickerController;
  document.addEventListener("click", addTappedItem, { capture: true, signal });
  // Observes classes, too, as switching between the list and grid view changes only a class.
  runOnChanges(addItemButtons, { attributes: true, attributeFilter: ["class"] });
  return "picker-ready";
}
