import { Parser } from "htmlparser2";

export const HtmlParser = {
  /** The plain text of an HTML fragment: tags dropped, character references decoded. */
  fix(html: string): string {
    // White space before a document's first text or tag is no part of it.
    const document = html.replace(/^[\t\n\f\r ]+/, "");
    if (!/[<&]/.test(document)) return document;
    let text = "";
    const parser = new Parser({
      ontext(part) {
        text += part;
      },
    });
    parser.end(document);
    return text;
  },
};
