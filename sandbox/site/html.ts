/*
 * Builds HTML from tagged templates. Results are Html objects, which pass unescaped into an outer
 * template, while strings and numbers are escaped.
 */
import { escapeHtml } from "../texts.ts";

/** HTML code. All other values are escaped when inserted into HTML. */
export class Html {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}

type HtmlTemplateValue = Html | string | number | false | undefined | readonly HtmlTemplateValue[];

function convertTemplateValueToHtml(part: HtmlTemplateValue): string {
  if (part instanceof Html) return part.text;
  if (part === false || part === undefined) return "";
  return typeof part === "object" ? part.map(convertTemplateValueToHtml).join("") : escapeHtml(part);
}

/**
 * Without a start value, reduce begins with texts[0] and n = 1, so parts[n - 1] is the value just
 * before text.
 */
export const html = (texts: TemplateStringsArray, ...parts: HtmlTemplateValue[]) =>
  new Html(texts.reduce((page, text, n) => page + convertTemplateValueToHtml(parts[n - 1]) + text));
