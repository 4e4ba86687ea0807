import { HtmlParser } from "../../../utils/html_parser.ts";

/**
 * Reads in the page what its title is made from. In the place of one that didn't come stands the browser's own, or one
 * without any title.
 */
export const readTitleScript = `(() => {
  const heading = document.querySelector(".content-title > h4") ??
    document.querySelector("[class^='titleContainer___'] h4");
  const isUntitled = !heading && document.title === "" && document.readyState === "complete";
  return {
    heading: heading?.innerHTML.slice(0, 2000) ?? null,
    title: document.title.slice(0, 300),
    isMissing: isUntitled || location.protocol === "chrome-error:",
  };
})()`;

/** A document's title that names no page, only the game. */
const ofAnyPage = /^zendra\b/i;

interface ReadTitle {
  heading: string | null;
  title: string;
  isMissing: boolean;
}

/**
 * The title of a page: the game's own heading, else the document's title without the site's name. Headings of error and
 * captcha pages are shown as "Zendra". `heading`: by which the game's pages are told apart. Many a page draws its own
 * late: until then the document's title tells, also of an error in its place; empty: nobody knows.
 */
export function pageTitleOf(read: unknown): { title: string; shown: string; heading: string } {
  const { heading: own, title: documentTitle, isMissing } = (read ?? {}) as Partial<ReadTitle>;
  let title = own ? HtmlParser.fix(own).trim() : "";
  if (!own) title = (documentTitle ?? "").split(" |")[0] ?? "";
  title = title.includes("https://www.") ? title.replaceAll("https://www.", "") : title.replaceAll("https://", "");
  const shown = /error|please validate/i.test(title) ? "Zendra" : title;
  const heading = isMissing ? "Error" : own || !ofAnyPage.test(title) ? title : "";
  return { title, shown, heading };
}
