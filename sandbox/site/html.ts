import { escapeHtml } from "../texts.ts";

/** A piece of a page. Whatever else is put into one is escaped. */
export class Html {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}

type Part = Html | string | number | false | undefined | readonly Part[];

function written(part: Part): string {
  if (part instanceof Html) return part.text;
  if (part === false || part === undefined) return "";
  return typeof part === "object" ? part.map(written).join("") : escapeHtml(part);
}

export const html = (texts: TemplateStringsArray, ...parts: Part[]) =>
  new Html(texts.reduce((page, text, n) => page + written(parts[n - 1]) + text));
