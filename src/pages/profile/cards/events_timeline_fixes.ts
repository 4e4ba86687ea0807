import { Parser } from "htmlparser2";
import { platform } from "../../../platform/platform.ts";
import { withoutTowers } from "../../../utils/html_parser.ts";

const shorter: [phrase: string, short: string][] = [
  ["View the details here!", "view"],
  ["Please click here to continue.", "view"],
  ["Please click here.", "view"],
  ["Please click here to collect your funds.", "Collect"],
];

/** The game's stock phrases cut short, and a bracketed "view" in parentheses. */
export function processEventMessage(text: string): string {
  const short = shorter.reduce((clean, [phrase, instead]) => clean.replaceAll(phrase, instead), text);
  return short.replace(/\[\s*(<a\b[^>]*?>\s*view\s*<\/a>|\bview\b)\s*\]/gi, "($1)");
}

interface EventRun {
  text: string;
  bold: boolean;
  /** Present: the run is a link. */
  url?: string;
}

/** What an event says, as plain runs: of the game's HTML only links, bold and line breaks count. */
export function eventRuns(html: string): EventRun[] {
  const runs: EventRun[] = [];
  let bold = 0;
  let url: string | undefined;
  const write = (text: string) => {
    const last = runs.at(-1);
    if (last && last.bold === bold > 0 && last.url === url) last.text += text;
    else runs.push({ text, bold: bold > 0, url });
  };
  const parser = new Parser({
    onopentag(name, { href }) {
      if (name === "b") bold++;
      if (name === "a") url = fixHref(href ?? "");
      if (name === "br") write("\n");
    },
    onclosetag(name) {
      if (name === "b") bold--;
      if (name === "a") url = undefined;
    },
    ontext: write,
  });
  parser.end(html);
  return runs.map((run) => ({ ...run, text: withoutTowers(run.text).replace(/\s+([,.;:!?])/g, "$1") }));
}

/** A whole address. The game's old texts link to it by http or without its name; what is no web page gives none. */
function fixHref(href: string): string | undefined {
  const { gameSite } = platform().config;
  if (!href || !URL.canParse(href, gameSite)) return undefined;
  const url = new URL(href, gameSite);
  if (url.hostname === new URL(gameSite).hostname) return gameSite + url.pathname + url.search + url.hash;
  return /^https?:$/.test(url.protocol) ? url.href : undefined;
}
