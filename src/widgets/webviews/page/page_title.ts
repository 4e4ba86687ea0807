import { HtmlParser } from "../../../utils/html_parser.ts";

/**
 * Reads the title data of a web page. `isErrorPage` is true for the browser's own error page and for a loaded page
 * without any title.
 */
export const readTitleAndHeadingScript = `(() => {
  const heading = document.querySelector(".content-title > h4") ??
    document.querySelector("[class^='titleContainer___'] h4");
  const isUntitled = !heading && document.title === "" && document.readyState === "complete";
  return {
    headingHtml: heading?.innerHTML.slice(0, 2000) ?? null,
    documentTitle: document.title.slice(0, 300),
    isErrorPage: isUntitled || location.protocol === "chrome-error:",
  };
})()`;

/** Matches document titles that start with the game's name, and so don't tell the game's pages apart. */
const titleStartingWithGameNamePattern = /^zendra\b/i;

interface TitleScriptResult {
  headingHtml: string | null;
  documentTitle: string;
  isErrorPage: boolean;
}

/**
 * Parses the title data of a web page. `title`: the game's own heading, else the document's title without the site's
 * name. `displayedTitle`: the title for the tab's bar; error and captcha pages are shown as "Zendra". `heading`: tells
 * the game's pages apart; empty until the game has added its heading.
 */
export function parseTitlesAndHeading(titleTexts: unknown): { title: string; displayedTitle: string; heading: string } {
  const { headingHtml, documentTitle, isErrorPage } = (titleTexts ?? {}) as Partial<TitleScriptResult>;
  let title = headingHtml ? HtmlParser.fix(headingHtml).trim() : "";
  if (!headingHtml) title = (documentTitle ?? "").split(" |")[0] ?? "";
  title = title.includes("https://www.") ? title.replaceAll("https://www.", "") : title.replaceAll("https://", "");
  const displayedTitle = /error|please validate/i.test(title) ? "Zendra" : title;
  const heading = isErrorPage ? "Error" : headingHtml || !titleStartingWithGameNamePattern.test(title) ? title : "";
  return { title, displayedTitle, heading };
}
