import { Parser } from "htmlparser2";
import { platform } from "../../../platform/platform.ts";
import { limitCombiningMarks } from "../../../utils/html_parser.ts";

const phraseReplacements: [phrase: string, short: string][] = [
  ["View the details here!", "view"],
  ["Please click here to continue.", "view"],
  ["Please click here.", "view"],
  ["Please click here to collect your funds.", "Collect"],
];

/** Shortens the game's stock phrases, and replaces the square brackets around "view" with parentheses. */
export function processEventMessage(text: string): string {
  const shortenedText = phraseReplacements.reduce(
    (clean, [phrase, instead]) => clean.replaceAll(phrase, instead),
    text,
  );
  return shortenedText.replace(/\[\s*(<a\b[^>]*?>\s*view\s*<\/a>|\bview\b)\s*\]/gi, "($1)");
}

interface TextRun {
  text: string;
  isBold: boolean;
  /** The link's address; undefined for plain text. */
  url?: string;
}

/** Splits an event's HTML into text runs. Keeps only links, bold text and line breaks. */
export function parseEventHtml(html: string): TextRun[] {
  const textRuns: TextRun[] = [];
  let openBoldTags = 0;
  let url: string | undefined;
  const addText = (text: string) => {
    const lastRun = textRuns.at(-1);
    if (lastRun && lastRun.isBold === openBoldTags > 0 && lastRun.url === url) lastRun.text += text;
    else textRuns.push({ text, isBold: openBoldTags > 0, url });
  };
  const parser = new Parser({
    onopentag(name, { href }) {
      if (name === "b") openBoldTags++;
      if (name === "a") url = getAbsoluteWebUrl(href ?? "");
      if (name === "br") addText("\n");
    },
    onclosetag(name) {
      if (name === "b") openBoldTags--;
      if (name === "a") url = undefined;
    },
    ontext: addText,
  });
  parser.end(html);
  return textRuns.map((run) => ({ ...run, text: limitCombiningMarks(run.text).replace(/\s+([,.;:!?])/g, "$1") }));
}

/**
 * Returns the link's absolute URL, or undefined if it isn't a web page. Old events link to the game by http or by a
 * relative path.
 */
function getAbsoluteWebUrl(href: string): string | undefined {
  const { gameSite } = platform().config;
  if (!href || !URL.canParse(href, gameSite)) return undefined;
  const url = new URL(href, gameSite);
  if (url.hostname === new URL(gameSite).hostname) return gameSite + url.pathname + url.search + url.hash;
  return /^https?:$/.test(url.protocol) ? url.href : undefined;
}
