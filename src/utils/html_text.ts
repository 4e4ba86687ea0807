import { Parser } from "htmlparser2";

/** Returns all text of an HTML document, with character references decoded. */
export function extractText(html: string): string {
  let extractedText = "";
  const parser = new Parser({
    ontext(part) {
      extractedText += part;
    },
  });
  parser.end(html);
  return extractedText;
}
