import { escapeHtml } from "../texts.ts";

/** HTML code. All other values are escaped when inserted into HTML. */
export class Html {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}

type HtmlContent = Html | string | number | false | undefined | readonly HtmlContent[];

function toHtmlText(part: HtmlContent): string {
  if (part instanceof Html) return part.text;
  if (part === false || part === undefined) return "";
  return typeof part === "object" ? part.map(toHtmlText).join("") : escapeHtml(part);
}

export const html = (texts: TemplateStringsArray, ...parts: HtmlContent[]) =>
  new Html(texts.reduce((page, text, n) => page + toHtmlText(parts[n - 1]) + text));
