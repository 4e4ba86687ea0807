import { Parser } from "htmlparser2";

export const HtmlParser = {
  /** The plain text of an HTML fragment: tags dropped, character references decoded. */
  fix(html: string): string {
    if (!/[<&]/.test(html)) return html;
    let text = "";
    const parser = new Parser({
      ontext(part) {
        text += part;
      },
    });
    parser.end(html);
    return text;
  },
};
