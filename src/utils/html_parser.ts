import { textOf } from "#html_text";

/** A letter of any language bears a few marks. Towers of thousands hold the browser up for seconds while it draws them. */
export const withoutTowers = (text: string): string => text.replace(/(\p{M}{8})\p{M}+/gu, "$1");

export const HtmlParser = {
  /** The plain text of an HTML fragment: tags dropped, character references decoded. */
  fix(html: string): string {
    // White space before a document's first text or tag is no part of it.
    const document = html.replace(/^[\t\n\f\r ]+/, "");
    return withoutTowers(/[<&]/.test(document) ? textOf(document) : document);
  },
};
