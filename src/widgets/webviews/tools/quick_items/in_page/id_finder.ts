import type { ItemTools } from "./item_tools.ts";

/**
 * Runs in the game's web pages. Creates a function that finds an item's current id, as the ids of some items change
 * after each use.
 */
export function createUpToDateItemIdFinder({ findItemRows, getItemId, searchItems }: ItemTools) {
  const findIdInRows = (rows: HTMLElement[], catalogueId: string) => {
    const row = rows.find(({ dataset }) => dataset.item === catalogueId);
    return row ? getItemId(row) : "";
  };

  /** Scrolls through the game's list to find the item: rows are added while scrolling and may be removed again. */
  const findIdByScrolling = async (catalogueId: string, name: string) => {
    const listElements = [...document.querySelectorAll(".items-wrap, .items-wrap ul, .items-cont, #items")];
    const isScrollable = (list: Element) =>
      list.scrollHeight > list.clientHeight && /auto|scroll/.test(getComputedStyle(list).overflowY);
    const scrollArea = listElements.find(isScrollable) ?? document.scrollingElement ?? document.body;
    const initialScrollTop = scrollArea.scrollTop;
    const overlay = document.createElement("div");
    overlay.textContent = `Scanning Inventory...\n\nPlease wait, locating ${name}`;
    overlay.style.cssText =
      "position:fixed;inset:0;z-index:999999;display:grid;place-items:center;text-align:center;white-space:pre-line;background:#222;color:#fff;font:16px Arial";
    document.body.append(overlay);
    let id = "";
    for (let steps = 0, atEnd = 0; steps < 150 && atEnd < 10 && !id; steps++) {
      const previousScrollTop = scrollArea.scrollTop;
      scrollArea.scrollTop += scrollArea.clientHeight * 0.8;
      atEnd = scrollArea.scrollTop === previousScrollTop ? atEnd + 1 : 0;
      await new Promise((done) => setTimeout(done, 100));
      id = findIdInRows(findItemRows(), catalogueId);
    }
    overlay.remove();
    scrollArea.scrollTop = initialScrollTop;
    return id;
  };

  /**
   * Returns the item's id, or an empty string if the user has none. `lastKnownId`: the id that the app has stored,
   * which may be out of date.
   */
  return async ({ catalogueId, name, lastKnownId }: { catalogueId: string; name: string; lastKnownId: string }) => {
    const foundRows = await searchItems(name).catch(() => null);
    if (foundRows?.every(({ dataset }) => dataset.item !== catalogueId)) return "";
    // Falls back to the page's own list, which is more recent than the id that the app has stored.
    return (
      findIdInRows(foundRows ?? [], catalogueId) ||
      findIdInRows(findItemRows(), catalogueId) ||
      lastKnownId ||
      findIdByScrolling(catalogueId, name)
    );
  };
}
