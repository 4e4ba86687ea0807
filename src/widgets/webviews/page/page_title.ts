import { HtmlParser } from "../../../utils/html_parser.ts";

/**
 * Reads the title data of a web page. `isErrorPage` is true for the browser's own error page and for a loaded page
 * without any title.
 */
export const readTitleScript = `(() => {
  const heading = document.querySelector(".content-title > h4") ??
    document.querySelector("[class^='titleContainer___'] h4");
  const isUntitled = !heading && document.title === "" && document.readyState === "complete";
  return {
    heading: heading?.innerHTML.slice(0, 2000) ?? null,
    title: document.title.slice(0, 300),
    isErrorPage: isUntitled || location.protocol === "chrome-error:",
  };
})()`;

/** Matches a document title that contains only the game's name. */
const gameNameTitlePattern = /^zendra\b/i;

interface PageTitleTexts {
  heading: string | null;
  title: string;
  isErrorPage: boolean;
}

/**
 * Parses the title data of a web page. `title`: the game's own heading, else the document's title without the site's
 * name. `displayedTitle`: the title for the tab's bar; error and captcha pages are shown as "Zendra". `heading`: tells
 * the game's pages apart; empty until the game has added its heading.
 */
export function parsePageTitle(titleTexts: unknown): { title: string; displayedTitle: string; heading: string } {
  const { heading: gameHeading, title: documentTitle, isErrorPage } = (titleTexts ?? {}) as Partial<PageTitleTexts>;
  let title = gameHeading ? HtmlParser.fix(gameHeading).trim() : "";
  if (!gameHeading) title = (documentTitle ?? "").split(" |")[0] ?? "";
  title = title.includes("https://www.") ? title.replaceAll("https://www.", "") : title.replaceAll("https://", "");
  const displayedTitle = /error|please validate/i.test(title) ? "Zendra" : title;
  const heading = isErrorPage ? "Error" : gameHeading || !gameNameTitlePattern.test(title) ? title : "";
  return { title, displayedTitle, heading };
}
