import type { InPage } from "../told_by_page.ts";
import type { Tools } from "./tools.ts";

/** The engine searches a page by itself, and never says whether it found anything. */
export function search({ unshadowed }: Tools): Pick<InPage, "holds"> {
  const page = unshadowed(document);
  /** As the engine compares: without case, accents and the width of gaps. */
  const plain = (text: string) => text.normalize("NFKD").replace(/\p{M}/gu, "").replace(/\s+/g, " ").toLowerCase();
  return {
    holds(text) {
      const wanted = plain(text);
      const texts = function* () {
        // biome-ignore lint/performance/useDomNodeTextContent: that has what nobody sees, too
        yield page.body?.innerText ?? "";
        for (const field of page.querySelectorAll<HTMLInputElement>("input, textarea")) yield field.value;
        // Folded parts open for the search.
        for (const part of page.querySelectorAll("details:not([open]), [hidden=until-found]")) {
          yield unshadowed(part).textContent ?? "";
        }
      };
      for (const one of texts()) if (plain(one).includes(wanted)) return true;
      // These may hold it unseen from here.
      return page.querySelector("iframe") !== null;
    },
  };
}
