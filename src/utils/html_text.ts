import { Parser } from "htmlparser2";

/** All text of an HTML document, character references decoded. */
export function textOf(document: string): string {
  let text = "";
  const parser = new Parser({
    ontext(part) {
      text += part;
    },
  });
  parser.end(document);
  return text;
}
