import { extractText } from "#html_text";

/**
 * Keeps at most 8 combining marks in a row. Browsers freeze for seconds while they draw characters with thousands of
 * marks.
 */
export const limitCombiningMarks = (text: string): string => text.replace(/(\p{M}{8})\p{M}+/gu, "$1");

/** Converts HTML fragments from the game to plain text. */
export const HtmlParser = {
  /** Returns the plain text of an HTML fragment, without tags and with character references decoded. */
  fix(html: string): string {
    // Removes leading white space, as browsers do in an HTML document.
    const trimmedHtml = html.replace(/^[\t\n\f\r ]+/, "");
    return limitCombiningMarks(/[<&]/.test(trimmedHtml) ? extractText(trimmedHtml) : trimmedHtml);
  },
};
