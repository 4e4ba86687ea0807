/**
 * Returns all text of an HTML document, with character references decoded. This browser version of `html_text.ts` uses
 * the built-in parser and needs no package.
 */
export const extractText = (html: string): string =>
  new DOMParser().parseFromString(html, "text/html").documentElement.textContent ?? "";
