import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/** Checks whether the page contains a text, as the engine's own search doesn't report whether it found one. */
export function createTextPresenceCheck({
  unclobber,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "containsText"> {
  const page = unclobber(document);
  /** Removes case, accents and repeated spaces from a text, which the engine's search ignores as well. */
  const normalizeText = (text: string) =>
    text.normalize("NFKD").replace(/\p{M}/gu, "").replace(/\s+/g, " ").toLowerCase();
  return {
    containsText(text) {
      const searchText = normalizeText(text);
      const findTexts = function* () {
        // biome-ignore lint/performance/useDomNodeTextContent: textContent also includes hidden text
        yield page.body?.innerText ?? "";
        for (const field of page.querySelectorAll<HTMLInputElement>("input, textarea")) yield field.value;
        // Includes collapsed parts of the page, which the engine's search opens.
        for (const part of page.querySelectorAll("details:not([open]), [hidden=until-found]")) {
          yield unclobber(part).textContent ?? "";
        }
      };
      for (const one of findTexts()) if (normalizeText(one).includes(searchText)) return true;
      // Frames may contain the text, but can't be searched from here.
      return page.querySelector("iframe") !== null;
    },
  };
}
