import { HtmlParser } from "../../../utils/html_parser.ts";

/** Reads in the page what its title is made from. */
export const readTitleScript = `(() => {
  const heading = document.querySelector(".content-title > h4") ??
    document.querySelector("[class^='titleContainer___'] h4");
  const isWhole = document.readyState === "complete";
  return { heading: heading?.innerHTML.slice(0, 2000) ?? null, title: document.title.slice(0, 300), isWhole };
})()`;

interface ReadTitle {
  heading: string | null;
  title: string;
  isWhole: boolean;
}

/**
 * The title of a page: the game's own heading, else the document's title without the site's name. Headings of error and
 * captcha pages are shown as "Zendra". `isUntitled`: the whole page is there, and none came with it.
 */
export function pageTitleOf(read: unknown): { title: string; shown: string; isUntitled: boolean } {
  const { heading, title: documentTitle, isWhole = false } = (read ?? {}) as Partial<ReadTitle>;
  let title = heading ? HtmlParser.fix(heading).trim() : "";
  if (!heading) title = (documentTitle ?? "").split(" |")[0] ?? "";
  title = title.includes("https://www.") ? title.replaceAll("https://www.", "") : title.replaceAll("https://", "");
  const shown = /error|please validate/i.test(title) ? "Zendra" : title;
  return { title, shown, isUntitled: isWhole && title === "" };
}
