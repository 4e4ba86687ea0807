import { Parser } from "htmlparser2";

/** Returns all text of an HTML document, with character references decoded. */
export function extractText(document: string): string {
  let text = "";
  const parser = new Parser({
    ontext(part) {
      text += part;
    },
  });
  parser.end(document);
  return text;
}
