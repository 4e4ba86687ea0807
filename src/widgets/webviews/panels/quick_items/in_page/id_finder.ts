import type { ItemTools } from "./item_tools.ts";

/** Finds the id by which the game knows an item right now: some have another after each use. */
export function idFinder({ rows, idOf, search }: ItemTools) {
  const idAmong = (found: HTMLElement[], number: string) => {
    const row = found.find(({ dataset }) => dataset.item === number);
    return row ? idOf(row) : "";
  };

  /** The game's list grows as it is scrolled, and may forget what is out of sight. */
  const idByScrolling = async (number: string, name: string) => {
    const lists = [...document.querySelectorAll(".items-wrap, .items-wrap ul, .items-cont, #items")];
    const scrolls = (list: Element) =>
      list.scrollHeight > list.clientHeight && /auto|scroll/.test(getComputedStyle(list).overflowY);
    const area = lists.find(scrolls) ?? document.scrollingElement ?? document.body;
    const start = area.scrollTop;
    const cover = document.createElement("div");
    cover.textContent = `Scanning Inventory...\n\nPlease wait, locating ${name}`;
    cover.style.cssText =
      "position:fixed;inset:0;z-index:999999;display:grid;place-items:center;text-align:center;white-space:pre-line;background:#222;color:#fff;font:16px Arial";
    document.body.append(cover);
    let id = "";
    for (let steps = 0, atEnd = 0; steps < 150 && atEnd < 10 && !id; steps++) {
      const before = area.scrollTop;
      area.scrollTop += area.clientHeight * 0.8;
      atEnd = area.scrollTop === before ? atEnd + 1 : 0;
      await new Promise((done) => setTimeout(done, 100));
      id = idAmong(rows(), number);
    }
    cover.remove();
    area.scrollTop = start;
    return id;
  };

  /** `known`: the last one that the app saw. Empty: none was found. */
  return async ({ number, name, known }: { number: string; name: string; known: string }) => {
    const found = await search(name).catch(() => null);
    if (found?.every(({ dataset }) => dataset.item !== number)) return "";
    // Without an answer, what the page shows is newer than what the app remembers.
    return idAmong(found ?? [], number) || idAmong(rows(), number) || known || idByScrolling(number, name);
  };
}
