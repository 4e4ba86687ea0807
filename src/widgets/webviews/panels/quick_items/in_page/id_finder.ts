import type { ItemTools } from "./item_tools.ts";

export type IdFinder = ReturnType<typeof idFinder>;

/** Finds the id by which the game knows an item whose id changes as it is used. */
export function idFinder({ rows, idOf, search, say }: ItemTools) {
  const idAmong = (found: HTMLElement[], number: string) => {
    const row = found.find(({ dataset }) => dataset.item === number);
    return row ? idOf(row) : "";
  };

  /** The game's list grows as it is scrolled, and may forget what is out of sight. */
  const idByScrolling = async (number: string, name: string, former: string) => {
    const lists = [...document.querySelectorAll(".items-wrap, .items-wrap ul, .items-cont, #items")];
    const scrolls = (list: Element) =>
      list.scrollHeight > list.clientHeight && /auto|scroll/.test(getComputedStyle(list).overflowY);
    const area = lists.find(scrolls) ?? document.scrollingElement ?? document.body;
    const start = area.scrollTop;
    const cover = document.createElement("div");
    cover.textContent = `Looking for ${name}...`;
    cover.style.cssText =
      "position:fixed;inset:0;z-index:999999;display:grid;place-items:center;background:#222;color:#fff;font:16px Arial";
    document.body.append(cover);
    let id = "";
    for (let steps = 0, atEnd = 0; steps < 150 && atEnd < 10 && !id; steps++) {
      const before = area.scrollTop;
      area.scrollTop += area.clientHeight * 0.8;
      atEnd = area.scrollTop === before ? atEnd + 1 : 0;
      await new Promise((done) => setTimeout(done, 100));
      const seen = idAmong(rows(), number);
      if (seen !== former) id = seen;
    }
    cover.remove();
    area.scrollTop = start;
    return id;
  };

  return {
    inPage: (number: string) => idAmong(rows(), number),
    /** Another than the former one, which the game no longer knows. */
    async byName(number: string, name: string, former = "") {
      say("Searching details...");
      const id = idAmong(await search(name).catch(() => []), number);
      return id && id !== former ? id : idByScrolling(number, name, former);
    },
  };
}
